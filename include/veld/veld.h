// The whole object runtime.
#pragma once

#include <veld/design.h>
#include <veld/message.h>
#include <veld/part21.h>
#include <veld/schema_class.h>
#include <veld/text.h>
