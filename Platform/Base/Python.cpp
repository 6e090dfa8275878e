#pragma push_macro("slots")
#undef slots
#include <Python.h>
#pragma pop_macro("slots")

#include "Platform/Base/Python.h"

#include "Platform/Base/Application.h"
#include "Platform/Base/Files.h"
#include "Platform/Base/Log.h"
#include "Platform/Base/LongWork.h"
#include "Platform/Base/OperationContext.h"
#include "Platform/Base/Paths.h"
#include "Platform/Base/PythonAutorunScripts.h"
#include "Platform/Base/Thread.h"
#include "Platform/Base/Transcript.h"

#include <QtCore/QScopeGuard>
#include <QtCore/QScopedValueRollback>

#include <sys/time.h>
#include <unistd.h>

#include <atomic>
#include <condition_variable>
#include <csignal>
#include <iostream>
#include <thread>

namespace Ks {

namespace {

struct Registry {
    std::mutex mutex;
    std::vector<const PythonApiModule*> modules;
    std::vector<const PythonTextCommandInfo*> calls;
};

Registry& registry() {
    static auto& instance = *new Registry;
    return instance;
}

/// Returns a copy, so that the mutex isn't locked while the caller waits for Python. Otherwise there could be
/// a deadlock with a thread of a script that waits for the mutex.
std::vector<const PythonTextCommandInfo*> calls() {
    const std::lock_guard lock(registry().mutex);
    return registry().calls;
}

const PythonApiModule general("kvn", "All text commands of the program, called as kvn.Area.Name(...)");
const PythonApiModule server("kvn_server", "Documents: open, create, save and close them");
const PythonApiModule userInterface("kvn_ui", "The program's windows and pictures of designs");

/// The Python code that scripts can use. Each call becomes a line with a text command, so scripts and text
/// commands can do the same things.
constexpr const char* prelude = R"python(
import gc, io, json, multiprocessing.spawn, os, re, signal, sys, threading, types, weakref
import _kvn

def _refuse_new_processes(*_):
    raise RuntimeError("Processes with the start method 'spawn' or 'forkserver' don't know the script's modules. "
                       "Use 'fork'.")

multiprocessing.spawn.get_preparation_data = _refuse_new_processes
signal.signal(signal.SIGURG, _kvn.pause)

def _handle(signalnum, handler, set=signal.signal):
    """SIGURG wakes a script that waits, so its handler stays. For the other signals, the default is what the program
    does. It gets them back when the script restores the default or has ended."""
    if signalnum == signal.SIGURG:
        return _kvn.pause
    before = signal.getsignal(signalnum)
    _kvn.lend(signalnum)
    set(signalnum, handler)
    if handler == signal.SIG_DFL:
        _kvn.take_back(signalnum)
    return before

def _handler(signalnum, get=signal.getsignal):
    """Python itself also remembers the handlers of former scripts."""
    handler = get(signalnum)
    return handler if _kvn.is_lent(signalnum) else signal.SIG_DFL

def _block(how, mask, change=signal.pthread_sigmask):
    return change(how, set(mask) - {signal.SIGURG})

signal.signal, signal.getsignal, signal.pthread_sigmask = _handle, _handler, _block

class CommandError(RuntimeError):
    """A text command failed; its message says why."""

def _quote(text):
    return '"' + text.replace('\\', '\\\\').replace('"', '\\"') + '"'

def _unquote(text):
    """A text command answers a path in quotes. Without them, it can be passed on to another call. The quotes of
    other texts, such as names, belong to them."""
    quoted = re.fullmatch(r'"(/(?:[^"\\]|\\["\\])*)"', text)
    return re.sub(r'\\(.)', r'\1', quoted[1]) if quoted else text

def _word(value):
    if value is None:
        raise TypeError('None is no value for a text command')
    if isinstance(value, bool):
        return 'true' if value else 'false'
    if isinstance(value, dict):
        return _quote(json.dumps(value))
    if isinstance(value, (list, tuple)):
        return _quote(','.join(str(part) for part in value))
    return _quote(_kvn.keep(value) if callable(value) else str(value))

def run(line):
    """Runs a text-command line and answers its message."""
    if threading.current_thread() in _stopped:
        raise SystemExit
    code, message = _kvn.run(line)
    if code:
        raise CommandError(message)
    return message

def _convert(letter, name, value):
    if letter == 'i' and not isinstance(value, int) or letter == 'd' and not isinstance(value, (int, float)):
        raise TypeError(f'{name} must be a number')
    if letter == 's' and not isinstance(value, str):
        raise TypeError(f'{name} must be a text')
    return value

def call(command, *values, flags=(), **named):
    form = _kvn.form(command)
    result = 's'
    if form:
        arguments, keywords, known, result = form
        letters, required = arguments.replace('|', ''), len(arguments.split('|')[0])
        values = dict(zip(keywords, values, strict=False)) if len(values) <= len(keywords) else None
        if values is None or named.keys() - set(keywords) or named.keys() & values.keys():
            raise TypeError(f'{command} takes {", ".join(keywords) or "no arguments"}')
        values = {name: value for name, value in (values | named).items() if value is not None}
        missing = [name for name in keywords[:required] if name not in values]
        if missing:
            raise TypeError(f'{command} needs {", ".join(missing)}')
        flags = values.pop('flags', flags) if known else flags
        values = [_convert(letter, name, values[name]) if name in values else ''
                  for letter, name in zip(letters, keywords) if name != 'flags' or not known]
        while values and values[-1] == '':
            values.pop()
    elif named:
        raise TypeError(f'{command} has no named arguments')
    flags = [flags] if isinstance(flags, str) else flags or ()
    message = run(' '.join([command, *map(_word, values), *('/' + flag for flag in flags)]))
    if result == 'j':
        return json.loads(message)
    if result == 'd':
        number = float(message)
        return int(number) if number.is_integer() else number
    return _unquote(message) if result else None

# The threads of former scripts, and those whose script the user has cancelled.
_former, _stopped = weakref.WeakSet(), weakref.WeakSet()

def _threads():
    return [thread for thread in threading.enumerate()
            if thread not in _former and thread is not threading.main_thread()]

def _start(thread, start=threading.Thread.start):
    """What a thread begins belongs to the same script, even if that has ended."""
    for threads in _former, _stopped:
        if threading.current_thread() in threads:
            threads.add(thread)
    start(thread)

threading.Thread.start = _start

def _stop_threads():
    _stopped.update(_threads())

def _wait_for_threads():
    """Python itself does the same before it ends. Pools end their threads only when they are told to."""
    try:
        if futures := sys.modules.get('concurrent.futures'):
            for pool in gc.get_objects():
                if issubclass(type(pool), futures.Executor):
                    pool.shutdown()
        while threads := [thread for thread in _threads() if not thread.daemon]:
            threads[0].join()
    except SystemExit:
        pass  # the program closes

def _thread_failed(failure):
    """Python itself only prints what a thread raises."""
    if not issubclass(failure.exc_type, SystemExit):
        import traceback
        raised = (failure.exc_type, failure.exc_value, failure.exc_traceback)
        _kvn.fail(''.join(traceback.format_exception(*raised)).rstrip(), failure.thread in _former)

threading.excepthook = _thread_failed

# The folders of the running scripts, of which one may have started the next.
_folders = []

def _begin(script):
    """Scripts can import the files beside them."""
    if not _folders:
        _former.update(_threads())
    _folders.append(os.path.dirname(os.path.abspath(script)) if os.path.isfile(script) else None)
    if _folders[-1]:
        sys.path.insert(0, _folders[-1])

def _write_open_files():
    """Scripts often don't close their files. Python writes the rest of them only when it ends itself."""
    for file in gc.get_objects():
        if issubclass(type(file), (io.TextIOWrapper, io.BufferedWriter)):
            try:
                file.flush()
            except ValueError:
                pass  # closed already
            except OSError:
                file.close()  # raises the error again, but not after the next script

def _forget_files():
    """The next script may have other files of the same names, or newer ones. Answers their modules."""
    def belongs(module):
        file = getattr(module, '__file__', None)
        return isinstance(file, str) and file.endswith('.py') and os.path.dirname(file) in _folders
    return {name: sys.modules.pop(name) for name, module in list(sys.modules.items())
            if name == '__main__' or belongs(module)}

def _end(outer=0):
    """Called after a script, with the number of those that still run. The user may have cancelled _begin."""
    _forget_files()
    for folder in _folders[outer:]:
        if folder in sys.path:
            sys.path.remove(folder)
    del _folders[outer:]
    if not _folders:
        signal.set_wakeup_fd(-1)  # another file may soon have its number
    _write_open_files()
    gc.collect()  # completes archives and the like, which end with their object

def _run_inside(code, script):
    """Runs a script that the running one has started. Its threads belong to that one."""
    outer, modules = len(_folders), _forget_files()
    try:
        _begin(script)
        sys.modules['__main__'] = types.ModuleType('__main__')
        sys.modules['__main__'].__file__ = script
        exec(compile(code, script, 'exec'), vars(sys.modules['__main__']))
    finally:
        _end(outer)
        sys.modules.update(modules)

def _leave(raised):
    """Ends a process that a script has forked. Its files and its status become as Python itself would make
    them."""
    status = 0
    if isinstance(raised, SystemExit):
        status = raised.code or 0
        if not isinstance(status, int):
            print(status, file=sys.stderr)
            status = 1
    elif raised is not None:
        import traceback
        traceback.print_exception(raised)
        status = 1
    _write_open_files()
    os._exit(status & 255)

os.register_at_fork(after_in_child=_kvn.forked)

class _Output(io.TextIOBase):
    def write(self, text):
        _kvn.print(text)
        return len(text)
    def flush(self):
        _kvn.flush()

def _notify(function, news):
    """Functions that don't care for the news may do without the argument."""
    import inspect
    try:
        takes = len(inspect.signature(function).parameters)
    except (TypeError, ValueError):
        takes = 1
    return function(news) if takes else function()

def _check(name):
    """Python and its libraries ask every object for names like __file__, which are no text commands."""
    if name.startswith('__'):
        raise AttributeError(name)

class _Area:
    def __init__(self, name):
        _check(name)
        self._name = name
    def __getattr__(self, name):
        _check(name)
        return lambda *values, **named: call(f'{self._name}.{name}', *values, **named)

def _module(name, help, functions):
    module = sys.modules.setdefault(name, types.ModuleType(name))
    module.__doc__ = help
    for function, command in functions.items():
        def published(*values, _command=command, **named):
            return call(_command, *values, **named)
        published.__name__ = function
        setattr(module, function, published)
    if name == 'kvn':
        module.run, module.call, module.CommandError = run, call, CommandError
        module.__getattr__ = _Area
)python";

/// An owned reference to a Python object.
struct Release {
    void operator()(PyObject* object) const { Py_XDECREF(object); }
};
using Owned = std::unique_ptr<PyObject, Release>;

/// While this object exists, the calling thread has Python's lock and may use Python objects.
class Lock {
public:
    Lock() : state_(PyGILState_Ensure()) {}
    ~Lock() { PyGILState_Release(state_); }
    Lock(const Lock&) = delete;
    Lock& operator=(const Lock&) = delete;

private:
    PyGILState_STATE state_;
};

/// Returns the text of an object, to be read by people. Invalid bytes, which may occur in file names, become
/// question marks.
HString textOf(PyObject* object) {
    const Owned text(object ? PyObject_Str(object) : nullptr);
    const Owned utf8(text ? PyUnicode_AsEncodedString(text.get(), "utf-8", "replace") : nullptr);
    PyErr_Clear();
    return utf8 ? PyBytes_AsString(utf8.get()) : "";
}

PyObject* listOf(const std::vector<HString>& texts) {
    PyObject* list = PyList_New(0);
    for (const HString& text : texts)
        PyList_Append(list, Owned(PyUnicode_FromString(text.c_str())).get());
    return list;
}

/// Says who runs on the user-interface thread: the script, or the program because the script has called it.
class Turn {
public:
    explicit Turn(bool isScripts) : before_(give(isScripts)) {}
    ~Turn() { give(before_); }
    Turn(const Turn&) = delete;
    Turn& operator=(const Turn&) = delete;

    /// Sends the script a signal, so that it calls `pause` at its next step, even if it is waiting. While the
    /// program runs, the signal is delayed until the script goes on.
    static void ask() {
        const std::lock_guard lock(mutex);
        isAsked = true;
        tell();
    }

private:
    static bool give(bool toScript) {
        const std::lock_guard lock(mutex);
        const bool before = std::exchange(isScripts, toScript);
        tell();
        return before;
    }
    static void tell() {
        if (isScripts && std::exchange(isAsked, false))
            ::pthread_kill(thread, SIGURG);
    }

    static inline std::mutex mutex;
    static inline bool isScripts = false, isAsked = false;
    /// The user-interface thread, since that is where static objects are created.
    static inline const pthread_t thread = ::pthread_self();
    const bool before_;
};

/// The progress window of the running script. Only the user-interface thread changes it, with Python's lock.
/// Other threads need this lock to read it.
std::optional<LongWork::Script> watched;

/// What the program does at the signals that the running script handles instead. Use it only with Python's
/// lock.
std::map<int, struct sigaction> lentSignals;

PyObject* lendSignal(PyObject*, PyObject* number) {
    const int signal = int(PyLong_AsLong(number));
    struct sigaction now {};
    if (::sigaction(signal, nullptr, &now) == 0)
        lentSignals.try_emplace(signal, now);
    Py_RETURN_NONE;
}

PyObject* isSignalLent(PyObject*, PyObject* number) {
    return PyBool_FromLong(lentSignals.contains(int(PyLong_AsLong(number))));
}

PyObject* takeSignalBack(PyObject*, PyObject* number) {
    if (const auto lent = lentSignals.extract(int(PyLong_AsLong(number))))
        ::sigaction(lent.key(), &lent.mapped(), nullptr);
    Py_RETURN_NONE;
}

/// Ends what a script has arranged for signals. Otherwise its alarm could end the program, and the system
/// could no longer ask the program to end.
void takeSignalsBack() {
    for (const auto timer : {ITIMER_REAL, ITIMER_VIRTUAL, ITIMER_PROF}) {
        constexpr itimerval never{};
        ::setitimer(timer, &never, nullptr);
    }
    for (const auto& [signal, action] : std::exchange(lentSignals, {}))
        ::sigaction(signal, &action, nullptr);
}

/// Scripts can change the current folder only for themselves: the relative paths of the program and of later
/// scripts lead to the former one.
class CurrentFolder {
public:
    CurrentFolder() = default;
    explicit CurrentFolder(const std::filesystem::path& folder) {
        std::filesystem::current_path(folder, ignored_);
    }
    ~CurrentFolder() { std::filesystem::current_path(former_, ignored_); }
    CurrentFolder(const CurrentFolder&) = delete;
    CurrentFolder& operator=(const CurrentFolder&) = delete;

private:
    std::error_code ignored_;
    const std::filesystem::path former_ = std::filesystem::current_path(ignored_);
};

/// Keeps the windows painted while Python runs on the user-interface thread.
class Watch {
public:
    explicit Watch(const HString& file) { watched.emplace(file); }
    ~Watch() {
        takeSignalsBack();
        watched.reset();
    }

private:
    const CurrentFolder folder_;
    const Turn turn_{true};
    const std::jthread clock_{[](const std::stop_token& stop) {
        std::mutex mutex;
        std::condition_variable_any ended;
        for (std::unique_lock lock(mutex); !stop.stop_requested(); Turn::ask())
            ended.wait_for(lock, stop, std::chrono::milliseconds(50), [] { return false; });
    }};
};

/// Text commands that were called by other threads of a script and have to run on the user-interface thread.
struct ThreadCalls {
    std::mutex mutex;
    std::deque<std::packaged_task<TextCommandResult()>> waiting;

    static ThreadCalls& get() {
        static auto& calls = *new ThreadCalls;
        return calls;
    }
    bool runNext() {
        std::unique_lock lock(mutex);
        if (waiting.empty())
            return false;
        auto next = std::move(waiting.front());
        waiting.pop_front();
        lock.unlock();
        next();
        return true;
    }
};

/// Whether the running script waits for a text command that it has called. Only used on the user-interface
/// thread.
bool isCalling = false;

TextCommandResult runNow(const IString& line) {
    const Turn programs(false);
    const QScopedValueRollback calling(isCalling, true);
    const UnrecordedSteps unrecorded;  // a replay runs the script, whose threads and functions repeat them
    auto* const commands = TextCommandMgr::get();
    TextCommandResult result =
        TranscriptMgr::get()->replaying() ? TranscriptMgr::runStep(line) : TranscriptMgr::runLine(line);
    // Tasks that the line has queued belong to it, so they run now. One idle task runs too, since closed
    // designs are destroyed by such a task.
    if (!LongWork::isRunning()) {
        Application::get()->runPending();
        Application::get()->idleTasks()->executeOne();
    }
    if (const IString late = commands->takeFailure(); !late.empty())
        result = {1, result.code == 0 ? late : Strings::trimmed(result.message + L" " + late)};
    return result;
}

/// Runs a line for another thread of the script and waits for the result, since text commands run on the
/// user-interface thread.
TextCommandResult runOnUIThread(const IString& line) {
    std::packaged_task<TextCommandResult()> call([line] {
        const UnrecordedSteps unrecorded;  // as in runNow
        return TextCommandMgr::get()->executeCommand(line);
    });
    auto result = call.get_future();
    {
        ThreadCalls& calls = ThreadCalls::get();
        const std::lock_guard lock(calls.mutex);
        calls.waiting.push_back(std::move(call));
    }
    Application::get()->tasks()->add([] { ThreadCalls::get().runNext(); });
    Turn::ask();
    if (result.wait_for(std::chrono::minutes(10)) != std::future_status::ready)
        return {1, L"The program did not get to this command."};
    return result.get();
}

/// Until then, what completes a script isn't interrupted, since it writes the script's open files. Only used
/// on the user-interface thread.
std::chrono::steady_clock::time_point undisturbedUntil;

/// When scripts have to end, see `PythonManager::endWithin`.
std::atomic<std::chrono::steady_clock::time_point> lastMoment{std::chrono::steady_clock::time_point::max()};

/// If the running script has to end, because the user has cancelled it or the program closes, sets the
/// exception that ends it and returns true. Other threads may belong to another script than the cancelled
/// one.
bool mustEnd() {
    if (!watched || (isUIThread() && std::chrono::steady_clock::now() < undisturbedUntil))
        return false;
    if (isUIThread() && watched->isCancelled())
        PyErr_SetNone(PyExc_KeyboardInterrupt);
    else if (OperationContext::isOperationActive(OperationContext::eApplicationClosing) ||
             std::chrono::steady_clock::now() >= lastMoment.load())
        PyErr_SetNone(PyExc_SystemExit);
    else
        return false;
    return true;
}

/// The text that the running script has printed and that wasn't passed on yet.
struct Printed {
    HString text;
    PythonManager::Output hear;

    void tell(std::size_t end) {
        if (!hear || end == 0)
            return;
        const IString news = ToIString(text.substr(0, end));
        text.erase(0, end);
        hear(news);
    }
    void tellLines() { tell(text.rfind('\n') + 1); }
} printed;

/// Lets the program handle its events. Python calls this function on the user-interface thread, between two
/// steps of a script or while the script waits.
PyObject* pause(PyObject*, PyObject*) {
    Py_BEGIN_ALLOW_THREADS;
    const Turn programs(false);
    const QScopedValueRollback calling(isCalling, false);
    if (watched)
        watched->goOn();
    while (ThreadCalls::get().runNext()) {
    }
    Py_END_ALLOW_THREADS;
    printed.tellLines();
    if (mustEnd())
        return nullptr;
    Py_RETURN_NONE;
}

/// The process of the program. A script can fork others, which have none of its threads and must not use its
/// data.
const pid_t program = ::getpid();

PyObject* runLine(PyObject*, PyObject* argument) {
    if (::getpid() != program)
        return Py_BuildValue("(is)", 1, "Only the script itself can run text commands, not its processes.");
    // With question marks in their place, two files of different names would become one.
    const Owned text(PyObject_Str(argument)), utf8(text ? PyUnicode_AsUTF8String(text.get()) : nullptr);
    PyErr_Clear();
    if (!utf8)
        return Py_BuildValue(
            "(is)", 1, ("Only names in UTF-8 are found. This line has others: " + textOf(argument)).c_str());
    const IString line = ToIString(PyBytes_AsString(utf8.get()));
    TextCommandResult result;
    Py_BEGIN_ALLOW_THREADS;
    result = isUIThread() ? runNow(line) : runOnUIThread(line);
    Py_END_ALLOW_THREADS;
    if (mustEnd())
        return nullptr;
    return Py_BuildValue("(is)", result.code, ToHString(result.message).c_str());
}

/// On other threads, this only stores the text. It is passed on when the script prints or pauses on the
/// user-interface thread.
PyObject* print(PyObject*, PyObject* text) {
    // A forked process has no windows that could show it.
    if (::getpid() != program) {
        std::cout << textOf(text) << std::flush;
        Py_RETURN_NONE;
    }
    printed.text += textOf(text);
    if (isUIThread())
        printed.tellLines();
    Py_RETURN_NONE;
}

PyObject* flush(PyObject*, PyObject*) {
    if (isUIThread())
        printed.tell(printed.text.size());
    Py_RETURN_NONE;
}

/// Called in a process that a script has forked. If a thread has forked it, it ends by `exit`, which would
/// remove the temporary files of the program.
PyObject* leaveProgram(PyObject*, PyObject*) {
    // Signals end this process by default, as the program no longer handles them here.
    for (auto& [signal, action] : lentSignals)
        if (action.sa_handler != SIG_IGN)
            action = {};
    ::on_exit([](int status, void*) { ::_exit(status); }, nullptr);
    Py_RETURN_NONE;
}

/// Collects what the threads of the running script raise; null while no script runs. Use it only with
/// Python's lock.
Status* threadFailures = nullptr;

/// Called on a thread that an exception has ended, with the exception's text and whether the thread belongs
/// to a former script.
PyObject* failThread(PyObject*, PyObject* arguments) {
    PyObject* text = nullptr;
    int isFormer = 0;
    if (!PyArg_ParseTuple(arguments, "Op", &text, &isFormer))
        return nullptr;
    const Status failure =
        StatusCode::makeError(L"A script's thread failed: " + ToIString(textOf(text)), "PYTHON");
    if (threadFailures && !isFormer) {
        *threadFailures += failure;
    } else {
        appLog(LogType::error, failure.toString());
        Application::get()->tasks()->add([failure] { PythonManager::get()->reportLate(failure); });
    }
    Py_RETURN_NONE;
}

PyObject* formOf(PyObject*, PyObject* argument) {
    const TextCommand* command = TextCommand::find(textOf(argument));
    for (const PythonTextCommandInfo* call : calls()) {
        if (command && &call->command() == command) {
            const auto& form = call->form();
            const char result[] = {form.result, 0};
            return Py_BuildValue("(sNNs)", form.arguments.c_str(), listOf(form.keywords), listOf(form.flags),
                                 result);
        }
    }
    Py_RETURN_NONE;
}

/// The functions that scripts have passed to text commands. A line contains a function's index in this list.
/// Use it only with Python's lock.
std::vector<std::shared_ptr<void>>& keptFunctions() {
    static auto& functions = *new std::vector<std::shared_ptr<void>>;
    return functions;
}

PyObject* keep(PyObject*, PyObject* function) {
    auto& kept = keptFunctions();
    std::size_t number = 0;
    // The size is read each time, since the comparison runs Python code, and another thread may add a
    // function meanwhile.
    while (number < kept.size() &&
           PyObject_RichCompareBool(static_cast<PyObject*>(kept[number].get()), function, Py_EQ) != 1)
        ++number;
    if (number == kept.size()) {
        Py_INCREF(function);
        kept.emplace_back(function, [](void* object) {
            const Lock lock;
            Py_DECREF(static_cast<PyObject*>(object));
        });
    }
    return PyUnicode_FromFormat("function:%zu", number);
}

PyMethodDef functions[] = {{"run", runLine, METH_O, nullptr},
                           {"form", formOf, METH_O, nullptr},
                           {"keep", keep, METH_O, nullptr},
                           {"lend", lendSignal, METH_O, nullptr},
                           {"is_lent", isSignalLent, METH_O, nullptr},
                           {"take_back", takeSignalBack, METH_O, nullptr},
                           {"pause", pause, METH_VARARGS, nullptr},
                           {"print", print, METH_O, nullptr},
                           {"flush", flush, METH_NOARGS, nullptr},
                           {"fail", failThread, METH_VARARGS, nullptr},
                           {"forked", leaveProgram, METH_NOARGS, nullptr},
                           {nullptr, nullptr, 0, nullptr}};
PyModuleDef nativeModule = {
    PyModuleDef_HEAD_INIT, "_kvn", nullptr, -1, functions, nullptr, nullptr, nullptr, nullptr};

/// Returns the namespace of the prelude, or null if the interpreter can't be started. The first call starts
/// it.
PyObject* preludeNamespace() {
    static PyObject* const names = []() -> PyObject* {
        PyImport_AppendInittab("_kvn", [] { return PyModule_Create(&nativeModule); });
        // File names and files are in UTF-8, even if no language is set, as in jobs at night.
        PyPreConfig encoding;
        PyPreConfig_InitIsolatedConfig(&encoding);
        encoding.utf8_mode = 1;
        Py_PreInitialize(&encoding);
        PyConfig config;
        PyConfig_InitIsolatedConfig(&config);
        config.write_bytecode = 0;
        const PyStatus started = Py_InitializeFromConfig(&config);
        PyConfig_Clear(&config);
        if (PyStatus_Exception(started)) {
            appLog(LogType::error,
                   HString("Python could not be started: ") + (started.err_msg ? started.err_msg : ""));
            return nullptr;
        }
        PyObject* names = PyDict_New();
        PyDict_SetItemString(names, "__builtins__", PyEval_GetBuiltins());
        const Owned result(PyRun_String(prelude, Py_file_input, names, names));
        if (!result)
            PyErr_Print();
        PyEval_SaveThread();  // from now on each thread has to take the lock
        return names;
    }();
    return names;
}

/// While this object exists, `hear` is called with what Python prints. Use it only with Python's lock.
class Hearing {
public:
    explicit Hearing(PythonManager::Output hear) {
        printed = {.hear = std::move(hear)};
        const Owned output(PyObject_CallNoArgs(PyDict_GetItemString(preludeNamespace(), "_Output")));
        direct(output.get());
    }
    ~Hearing() {
        direct(Py_None);
        printed.tell(printed.text.size());
        printed = {};
    }
    Hearing(const Hearing&) = delete;
    Hearing& operator=(const Hearing&) = delete;

private:
    static void direct(PyObject* output) {
        PySys_SetObject("stdout", output);
        PySys_SetObject("stderr", output);
    }
};

/// Updates the modules before each script, since an add-in may have added new ones.
void updateModules(PyObject* names) {
    for (const PythonApiModule* module : PythonApiModule::all()) {
        const Owned published(PyDict_New());
        for (const PythonTextCommandInfo* call : calls()) {
            const auto& command = call->command();
            if (call->form().module == module->name()) {
                const Owned name(PyUnicode_FromString((command.area() + "." + command.name()).c_str()));
                PyDict_SetItemString(published.get(), call->form().function.c_str(), name.get());
            }
        }
        const Owned done(PyObject_CallFunction(PyDict_GetItemString(names, "_module"), "ssO",
                                               module->name().c_str(), module->help().c_str(),
                                               published.get()));
        PyErr_Clear();
    }
}

/// The file that contains a function. Empty if the function isn't written in Python.
HString fileOf(PyObject* function) {
    const Owned code(PyObject_GetAttrString(function, "__code__"));
    const Owned file(code ? PyObject_GetAttrString(code.get(), "co_filename") : nullptr);
    PyErr_Clear();
    return textOf(file.get());
}

/// Clears the current exception and returns its text for users, with the position in the script.
HString takeException() {
    PyObject *type = nullptr, *value = nullptr, *trace = nullptr;
    PyErr_Fetch(&type, &value, &trace);
    PyErr_NormalizeException(&type, &value, &trace);
    const Owned ownedType(type), ownedValue(value), ownedTrace(trace);
    const Owned module(PyImport_ImportModule("traceback"));
    const Owned lines(module ? PyObject_CallMethod(module.get(), "format_exception", "OOO", type,
                                                   value ? value : Py_None, trace ? trace : Py_None)
                             : nullptr);
    HString text;
    for (Py_ssize_t i = 0; lines && i < PyList_Size(lines.get()); ++i)
        text += textOf(PyList_GetItem(lines.get(), i));
    PyErr_Clear();
    while (text.ends_with('\n'))
        text.pop_back();
    return text.empty() ? textOf(value) : text;
}

/// Called when a script has ended with an exception. If that was only a call of `exit()` or `exit(0)`, clears
/// the exception and returns true.
bool endedWell() {
    if (!PyErr_ExceptionMatches(PyExc_SystemExit))
        return false;
    PyObject *type = nullptr, *value = nullptr, *trace = nullptr;
    PyErr_Fetch(&type, &value, &trace);
    PyErr_NormalizeException(&type, &value, &trace);
    const Owned code(value ? PyObject_GetAttrString(value, "code") : nullptr);
    const bool well = !code || code.get() == Py_None || textOf(code.get()) == "0";
    PyErr_Restore(type, value, trace);
    if (well)
        PyErr_Clear();
    return well;
}

/// Called when a script, or one of its functions, has ended. A process that it has forked ends here too.
/// Otherwise it would go on as a second program and run the next lines again.
void endForkedProcess() {
    if (::getpid() == program)
        return;
    PyObject *type = nullptr, *value = nullptr, *trace = nullptr;
    PyErr_Fetch(&type, &value, &trace);
    PyErr_NormalizeException(&type, &value, &trace);
    if (trace)
        PyException_SetTraceback(value, trace);
    const Owned left(PyObject_CallFunctionObjArgs(PyDict_GetItemString(preludeNamespace(), "_leave"),
                                                  value ? value : Py_None, nullptr));
    std::cerr << takeException() << std::endl;  // one of its files could not be written
    ::_exit(1);
}

/// Called when a script has ended, with its result, which is null after an exception.
Status outcomeOf(const Owned& result) {
    endForkedProcess();
    Status outcome;
    if (!result && watched->isCancelled())
        outcome += LongWork::cancelled();
    else if (!result && !endedWell())
        outcome.addError(ToIString(takeException()), "PYTHON");
    PyErr_Clear();
    return outcome;
}

}  // namespace

PythonApiModule::PythonApiModule(HString name, HString help)
    : name_(std::move(name)), help_(std::move(help)) {
    std::lock_guard lock(registry().mutex);
    registry().modules.push_back(this);
}

PythonApiModule::~PythonApiModule() {
    std::lock_guard lock(registry().mutex);
    std::erase(registry().modules, this);
}

const PythonApiModule* PythonApiModule::find(std::wstring_view name) {
    std::lock_guard lock(registry().mutex);
    for (const PythonApiModule* module : registry().modules) {
        if (ToIString(module->name()) == name)
            return module;
    }
    return nullptr;
}

std::vector<const PythonApiModule*> PythonApiModule::all() {
    std::lock_guard lock(registry().mutex);
    return {registry().modules.begin(), registry().modules.end()};
}

std::vector<const PythonTextCommandInfo*> PythonApiModule::functions() const {
    std::lock_guard lock(registry().mutex);
    std::vector<const PythonTextCommandInfo*> published;
    std::ranges::copy_if(registry().calls, std::back_inserter(published),
                         [this](const auto* call) { return call->form().module == name_; });
    return published;
}

PythonTextCommandInfo::PythonTextCommandInfo(const TextCommand& command, Form form)
    : command_(command), form_(std::move(form)) {
    std::lock_guard lock(registry().mutex);
    registry().calls.push_back(this);
}

PythonTextCommandInfo::~PythonTextCommandInfo() {
    std::lock_guard lock(registry().mutex);
    std::erase(registry().calls, this);
}

PythonCallback::PythonCallback(std::wstring_view parameter) {
    const QString text = QString::fromWCharArray(parameter.data(), qsizetype(parameter.size()));
    bool ok = false;
    const auto index = text.section(u':', 1).toUInt(&ok);
    if (!ok || !text.startsWith(u"function:") || !Py_IsInitialized())
        return;
    const Lock lock;
    if (index < keptFunctions().size())
        function_ = keptFunctions()[index];
    std::error_code ignored;
    folder_ = std::filesystem::current_path(ignored);
}

IString PythonCallback::file() const {
    const Lock lock;
    const std::filesystem::path file = fileOf(static_cast<PyObject*>(function_.get()));
    return ToIString(file.filename());
}

bool PythonCallback::operator()(const JSONRef& argument, Status* status) const {
    /// The functions for events that the user has cancelled, and those whose failure was shown to him.
    static std::set<const void*> cancelled, shown;
    if (!function_ || (!status && cancelled.contains(function_.get())))
        return true;
    HString mistake;
    bool isRefused = false;
    {
        const CurrentFolder folder(folder_);
        const Lock lock;
        const Turn scripts(true);
        std::optional<Watch> watch;
        if (!watched)
            watch.emplace(fileOf(static_cast<PyObject*>(function_.get())));
        // If the function is called after its script has ended, nobody receives its output yet.
        std::optional<Hearing> hearing;
        if (!printed.hear)
            hearing.emplace([](const IString& news) { PythonManager::get()->tellLate(news); });
        const Owned json(PyImport_ImportModule("json"));
        const Owned value(json ? PyObject_CallMethod(json.get(), "loads", "s", argument.stringify().c_str())
                               : nullptr);
        const Owned result(value ? PyObject_CallFunction(PyDict_GetItemString(preludeNamespace(), "_notify"),
                                                         "OO", function_.get(), value.get())
                                 : nullptr);
        endForkedProcess();
        isRefused = result.get() == Py_False;
        if (!status && watch && watched->isCancelled())
            cancelled.insert(function_.get());
        if (!result && !watched->isCancelled() && !endedWell())
            mistake = "A script's function failed: " + takeException();
        PyErr_Clear();
    }
    if (mistake.empty())
        return !isRefused;
    appLog(LogType::error, mistake);
    const auto* const manager = PythonManager::get();
    const Status failure = StatusCode::makeError(ToIString(mistake), "PYTHON");
    Status ignored;
    if (status || manager->listener_) {
        manager->announce(failure, status ? *status : ignored);
    } else {
        // The function may fail at each turn of the mouse wheel, but the user needs only one message.
        manager->tellLate(failure.toString() + L"\n");
        if (shown.insert(function_.get()).second)
            manager->reportLate(failure);
    }
    return true;
}

/// Runs a script that the running one has started. What it prints is heard by that one's listener.
static Status interpretInside(std::string_view code, const HString& name) {
    const CurrentFolder folder;
    const Lock lock;
    const Turn scripts(true);
    const Owned text(PyBytes_FromStringAndSize(code.data(), Py_ssize_t(code.size())));
    return outcomeOf(Owned(PyObject_CallFunction(PyDict_GetItemString(preludeNamespace(), "_run_inside"),
                                                 "Os", text.get(), name.c_str())));
}

PythonManager* PythonManager::get() {
    static auto* instance = new PythonManager;
    return instance;
}

void PythonManager::clearKorvanePythonException() {
    if (!Py_IsInitialized())
        return;
    const Lock lock;
    PyErr_Clear();
}

void PythonManager::runScriptFile(const std::filesystem::path& file, Status& status, const Output& output) {
    if (const auto code = FileUtil::readTextFile(file))
        return runScript(*code, status, file.string(), output);
    const Status missing = StatusCode::makeError(ToIString(file.string()) + L" can't be read.", "FILE");
    if (watched)
        status += missing;
    else
        announce(missing, status);
}

void PythonManager::runScript(std::string_view code, Status& status, const HString& name,
                              const Output& output) {
    if (watched && !isCalling)
        return void(status.addError(L"Another script is still running."));
    const auto hear = [this, &output](const IString& news) {
        tell(news);
        if (output)
            output(news);
    };
    if (prepare_)
        prepare_();
    Status outcome;
    // Python would take a null character, as in a damaged file, for the end of the script.
    if (code.find('\0') != std::string_view::npos)
        outcome.addError(ToIString(name) + L" is damaged: it contains null characters.", "PYTHON");
    else if (watched)
        outcome = interpretInside(code, name);
    else
        interpret(code, outcome, name, hear);
    // A running script can handle the error of another one that it has started, so that isn't announced.
    if (watched)
        status += outcome;
    else
        announce(outcome, status);
}

void PythonManager::end() {
    // Python would also wait for the processes that scripts have started. These may outlive the program,
    // unless they are daemons.
    constexpr const char* code = R"(
import atexit, sys
if processes := sys.modules.get('multiprocessing.util'):
    atexit.unregister(processes._exit_function)
atexit._run_exitfuncs()
for each in processes.process.active_children() if processes else []:
    if each.daemon:
        each.terminate()
)";
    Status ignored;
    if (Py_IsInitialized() && !watched)
        interpret(code, ignored, "atexit", [this](const IString& news) { tell(news); });
}

void PythonManager::endWithin(std::chrono::seconds time) {
    lastMoment = std::chrono::steady_clock::now() + time;
}

bool PythonManager::isRunning() const {
    return watched.has_value();
}

void PythonManager::reportLate(const Status& failure) const {
    if (showLate_)
        showLate_(failure);
}

void PythonManager::tellLate(const IString& printed) const {
    tell(printed);
    if (writeLate_)
        writeLate_(printed);
}

void PythonManager::tell(const IString& printed) const {
    if (listener_)
        listener_(printed, {});
}

void PythonManager::announce(const Status& outcome, Status& status) const {
    if (listener_)
        listener_({}, outcome);
    status += outcome;
}

void PythonManager::interpret(std::string_view code, Status& status, const HString& name, Output hear) {
    PyObject* const names = preludeNamespace();
    if (!names) {
        status.addError(L"Python could not be started.");
        return;
    }
    const Lock lock;
    const Watch watch(name);
    updateModules(names);
    const Hearing hearing(std::move(hear));

    // Registered as the main module, since `multiprocessing` looks for the script's functions there.
    Owned module(PyModule_New("__main__"));
    PyDict_SetItemString(PyImport_GetModuleDict(), "__main__", module.get());
    PyObject* const globals = PyModule_GetDict(module.get());
    PyDict_SetItemString(globals, "__builtins__", PyEval_GetBuiltins());
    PyDict_SetItemString(globals, "__file__", Owned(PyUnicode_FromString(name.c_str())).get());
    const auto call = [&](const char* function, const Owned& argument = {}) {
        Owned result(
            PyObject_CallFunctionObjArgs(PyDict_GetItemString(names, function), argument.get(), nullptr));
        if (!result && !watched->isCancelled() && !endedWell())
            status.addError(ToIString(takeException()), "PYTHON");
        PyErr_Clear();
        return result;
    };
    Status raised;
    threadFailures = &raised;
    call("_begin", Owned(PyUnicode_FromString(name.c_str())));
    const auto ended = qScopeGuard([&] {
        threadFailures = nullptr;
        status += raised;
        // Until the threads are stopped, they can still run text commands, and these may take long.
        const QScopedValueRollback undisturbed(undisturbedUntil,
                                               std::chrono::steady_clock::time_point::max());
        if (watched->isCancelled())
            call("_stop_threads");
        undisturbedUntil = std::chrono::steady_clock::now() + std::chrono::seconds(2);
        module.reset();
        call("_end");
    });
    const Owned compiled(Py_CompileString(HString(code).c_str(), name.c_str(), Py_file_input));
    status += outcomeOf(Owned(compiled ? PyEval_EvalCode(compiled.get(), globals, globals) : nullptr));
    // The threads of a script that works until the program closes are told to end only then.
    const bool waits = get()->waitsForThreads_ && !PythonAutorunScripts::get()->hasClosingFunctions();
    if (waits && !watched->isCancelled() && !call("_wait_for_threads") && watched->isCancelled())
        status += LongWork::cancelled();
}

}  // namespace Ks
