#include <veld/part21/output.h>

#include <veld/part21/file.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <utility>

#include <fcntl.h>
#include <sys/stat.h>
#if defined(_WIN32)
#include <io.h>
#else
#include <poll.h>
#include <sys/file.h>
#include <unistd.h>
#endif
#if defined(__linux__)
#include <sys/xattr.h>
#endif

namespace fs = std::filesystem;

namespace p21 {

#if defined(_WIN32)

static bool is_descriptor(const fs::path&) { return false; }
static bool may_write(const fs::path& path) { return _waccess(path.c_str(), 2) == 0; }
static int open_directly(const fs::path& path) { return _wopen(path.c_str(), _O_WRONLY | _O_BINARY | _O_NOINHERIT); }

// What a program has open can not be removed.
static bool remove_abandoned(const fs::path& path) {
    std::error_code in_use;
    return fs::remove(path, in_use);
}

static int create(const fs::path& path, bool) {
    return _wopen(path.c_str(), _O_WRONLY | _O_BINARY | _O_CREAT | _O_EXCL | _O_NOINHERIT, _S_IREAD | _S_IWRITE);
}

static bool write_all(int file, const char* text, std::size_t size) {
    return _write(file, text, static_cast<unsigned>(size)) == static_cast<int>(size);
}

static bool finish(int file, const fs::path&, const fs::path& target) {
    std::error_code ignored;
    return !fs::is_regular_file(target, ignored) || _commit(file) == 0;
}

// Nor can it be moved.
static std::error_code put_in_place(int& file, const fs::path& from, const fs::path& to) {
    _close(std::exchange(file, -1));
    std::error_code error;
    fs::rename(from, to, error);
    return error;
}

static constexpr bool can_write_over = false;
static bool write_over(const fs::path&, int, fs::path&, std::string&) { return false; }

static void discard(int file, const fs::path& path) {
    if (file >= 0) _close(file);
    if (!path.empty()) remove_abandoned(path);
}

#else

struct Descriptor {
    int number;
    ~Descriptor() {
        if (number >= 0) close(number);
    }
};

// The system shows open files as links, whose texts need not lead to them.
static bool is_descriptor(const fs::path& link) {
    std::error_code ignored;
    fs::path folder = fs::canonical(link.parent_path(), ignored);
    return folder.filename() == "fd" && folder.native().rfind("/proc/", 0) == 0;
}

static bool is_same(const struct stat& named, int file) {
    struct stat opened;
    return fstat(file, &opened) == 0 && opened.st_dev == named.st_dev && opened.st_ino == named.st_ino;
}

static bool is_at(const fs::path& path, int file) {
    struct stat named;
    return lstat(path.c_str(), &named) == 0 && is_same(named, file);
}

static bool may_write(const fs::path& path) { return faccessat(AT_FDCWD, path.c_str(), W_OK, AT_EACCESS) == 0; }

static int open_directly(const fs::path& path) {
    if (!is_descriptor(path)) return open(path.c_str(), O_WRONLY | O_CLOEXEC);
    int number = std::atoi(path.filename().c_str());
    if (struct stat named; stat(path.c_str(), &named) == 0 && is_same(named, number))
        return fcntl(number, F_DUPFD_CLOEXEC, 0);                // which writes on from where the program is
    return open(path.c_str(), O_WRONLY | O_APPEND | O_CLOEXEC);  // another program's
}

static bool lock(int file) { return flock(file, LOCK_EX | LOCK_NB) == 0; }

// Who writes an unfinished file holds a lock on it, which ends with the program. Where there are no locks, nobody can
// tell what is abandoned, and all of it stays.
static bool remove_abandoned(const fs::path& path) {
    Descriptor file{open(path.c_str(), O_RDWR | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC)};
    return file.number >= 0 && lock(file.number) && is_at(path, file.number) && unlink(path.c_str()) == 0;
}

static int create(const fs::path& path, bool replaces) {
    // The old file's rights come at the end; until then the text is nobody else's.
    Descriptor file{open(path.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, replaces ? 0600 : 0666)};
    if (file.number < 0) return -1;
    bool taken = !lock(file.number) && errno == EWOULDBLOCK;  // another program thought it abandoned
    if (!taken && is_at(path, file.number)) return std::exchange(file.number, -1);
    errno = EEXIST;
    return -1;
}

static bool write_all(int file, const char* text, std::size_t size) {
    while (size) {
        ssize_t written = write(file, text, size);
        if (written >= 0) {
            text += written;
            size -= static_cast<std::size_t>(written);
        } else if (errno == EAGAIN) {
            pollfd room{file, POLLOUT, 0};
            poll(&room, 1, -1);
        } else if (errno != EINTR) {
            return false;
        }
    }
    return true;
}

static bool is_on_disk(int file) { return fsync(file) == 0 || errno == EINVAL; }

// Owner, group and rights of the old file. Where the group can not stay, its rights go to no other.
static void take_rights(int file, const fs::path& path, const struct stat& old) {
    mode_t mode = old.st_mode & 0777;
    struct stat own;
    if (fstat(file, &own) != 0) return;
    bool same_group = own.st_gid == old.st_gid || fchown(file, static_cast<uid_t>(-1), old.st_gid) == 0;
    if (!same_group) mode &= ~mode_t{070} | (mode & 07) << 3;
#if defined(__linux__)
    // With a list of users and groups, what seems to be the group's rights is the sum of theirs.
    constexpr char name[] = "system.posix_acl_access";
    char list[1 << 14];
    ssize_t size = same_group ? getxattr(path.c_str(), name, list, sizeof list) : 0;
    if (size <= 0 || fsetxattr(file, name, list, static_cast<std::size_t>(size), 0) != 0) fremovexattr(file, name);
#endif
    fchmod(file, mode);
    if (own.st_uid != old.st_uid && fchown(file, old.st_uid, static_cast<gid_t>(-1)) != 0) return;
}

// Whether all has arrived that was written.
static bool finish(int file, const fs::path& unfinished, const fs::path& target) {
    // Some network file systems tell of errors when a descriptor is closed.
    if (int copy = dup(file); copy >= 0 && close(copy) != 0) return false;
    if (unfinished.empty()) return true;
    struct stat old;
    if (stat(target.c_str(), &old) == 0) {
        take_rights(file, target, old);
        // After a power failure, a name can be there before its text.
        if (!is_on_disk(file)) return false;
    }
    return is_at(unfinished, file) || (errno = ENOENT, false);
}

static std::error_code put_in_place(int&, const fs::path& from, const fs::path& to) {
    std::error_code error;
    fs::rename(from, to, error);
    return error;
}

static bool copy(int from, int to, off_t begin, off_t end) {
    char block[1 << 14];
    while (begin < end) {
        ssize_t size = pread(from, block, std::min<off_t>(sizeof block, end - begin), begin);
        if (size <= 0 || lseek(to, begin, SEEK_SET) < 0 || !write_all(to, block, static_cast<std::size_t>(size)))
            return false;
        begin += size;
    }
    return true;
}

static constexpr bool can_write_over = true;

// For what can not be replaced: a file that is mounted, or stands in a folder that takes no new ones. Meanwhile the
// complete text has a name under which nobody thinks it abandoned, and there it stays if anything goes wrong.
static bool write_over(const fs::path& path, int text, fs::path& unfinished, std::string& problem) {
    Descriptor old{open(path.c_str(), O_WRONLY | O_CLOEXEC)};
    constexpr char as_it_was[] = "it is as it was";
    auto fail = [&problem](const std::string& consequence) {
        const char* reason = errno == EWOULDBLOCK ? "another program has locked it" : std::strerror(errno);
        problem = std::string("writing over it failed (") + reason + "); " + consequence;
        return false;
    };
    struct stat before, after;
    if (old.number < 0 || fstat(old.number, &before) != 0 || fstat(text, &after) != 0) return fail(as_it_was);
    // One program after the other; some hold such a lock for as long as they show a file.
    constexpr int most_waits = 300, milliseconds = 100;
    for (int i = 0; !lock(old.number) && errno == EWOULDBLOCK; ++i) {
        if (i == most_waits) return fail(as_it_was);
        poll(nullptr, 0, milliseconds);
    }
    fs::path kept = unfinished;
    kept.replace_extension(".complete-" + std::to_string(before.st_ino));
    if (rename(unfinished.c_str(), kept.c_str()) != 0) kept = unfinished;
    unfinished.clear();
    // What goes beyond the old text comes first: if there is no room for it, nothing is lost.
    bool damaged = true;
    if (!copy(text, old.number, before.st_size, after.st_size) || !is_on_disk(old.number)) {
        damaged = ftruncate(old.number, before.st_size) != 0;
    } else if (copy(text, old.number, 0, std::min(before.st_size, after.st_size)) &&
               ftruncate(old.number, after.st_size) == 0 && is_on_disk(old.number)) {
        unlink(kept.c_str());
        return true;
    }
    return fail((damaged ? "it is damaged" : as_it_was) + std::string(", and the complete text is in ") +
                kept.string());
}

// Another program may have taken the name in the meantime.
static void discard(int file, const fs::path& path) {
    Descriptor closed{file};
    if (!path.empty() && is_at(path, file)) unlink(path.c_str());
}

#endif

static constexpr std::size_t buffer_size = std::size_t{1} << 18;

Output::Output() : m_buffer(new char[buffer_size]) {
    m_next = m_buffer.get();
    m_end = m_next + buffer_size;
}

Output::~Output() { discard(m_file, m_unfinished); }

void Output::start(const char* path) {
    m_path = path_of(path);
    if (m_path.empty()) return fail("it has no name");
    std::error_code ignored;
    // A link stays, and what it leads to is replaced, or made.
    constexpr int most_links = 40;
    bool direct = false;
    for (int links = 0; !direct && fs::is_symlink(fs::symlink_status(m_path, ignored)); ++links) {
        if (links == most_links) return fail("it is a link that leads nowhere");
        direct = is_descriptor(m_path);
        if (!direct) m_path = m_path.parent_path() / fs::read_symlink(m_path, ignored);
    }
    fs::file_status status = fs::status(m_path, ignored);
    if (fs::is_directory(status)) return fail("it is a folder");
    if (!fs::exists(status)) {
        begin_in(m_path.parent_path(), false);
    } else if (direct || !fs::is_regular_file(status)) {
        m_file = open_directly(m_path);
    } else if (may_write(m_path)) {
        begin_in(m_path.parent_path(), true);
        if (m_file < 0 && can_write_over) begin_in(fs::temp_directory_path(ignored), true);
    }
    if (m_file < 0) fail("it can not be opened", errno);
}

void Output::begin_in(const fs::path& folder, bool replaces) {
    constexpr std::size_t sure_length = 200;  // names end at 255 bytes
    bool long_name = m_path.filename().native().size() > sure_length;
    fs::path first = folder / (long_name ? fs::path() : m_path.filename());
    auto path = [&](int i) { return fs::path(first) += ".unfinished" + (i ? std::to_string(i) : ""); };
    constexpr int most_names = 10000;
    for (int i = 0; i < most_names; ++i) {
        fs::path unfinished = path(i);
        remove_abandoned(unfinished);
        m_file = create(unfinished, replaces);
        if (m_file >= 0) {
            m_unfinished = std::move(unfinished);
            do ++i;
            while (remove_abandoned(path(i)));
            return;
        }
        if (errno != EEXIST) return;
    }
}

void Output::fail(const std::string& what, int error) {
    if (m_problem.empty()) m_problem = error ? what + " (" + std::strerror(error) + ")" : what;
}

void Output::flush() {
    auto size = static_cast<std::size_t>(m_next - m_buffer.get());
    m_next = m_buffer.get();
    if (m_problem.empty() && !write_all(m_file, m_buffer.get(), size)) fail("writing failed", errno);
}

void Output::put_long(const char* text, std::size_t size) {
    for (; size > most_at_once; text += most_at_once, size -= most_at_once) put(text, most_at_once);
    put(text, size);
}

bool Output::complete() {
    flush();
    if (m_problem.empty() && !finish(m_file, m_unfinished, m_path)) fail("writing failed", errno);
    if (!m_problem.empty() || m_unfinished.empty()) return m_problem.empty();
    std::error_code error = put_in_place(m_file, m_unfinished, m_path);
    if (!error) {
        m_unfinished.clear();
        return true;
    }
    std::string problem = "it can not be replaced (" + error.message() + ")";
    if (!write_over(m_path, m_file, m_unfinished, problem)) fail(problem);
    return m_problem.empty();
}

}  // namespace p21
