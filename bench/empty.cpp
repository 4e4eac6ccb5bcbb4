// Does nothing, so that running it costs no more than starting and ending a process.
int main() {}
