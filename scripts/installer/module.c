/*
 * The head of an installer on Windows. Behind this program stand, in this order: the length of the archiver in four
 * bytes, the archiver, a block of configuration, and the archive. It unpacks that into a temporary folder, runs the file
 * that the configuration names, and removes the folder.
 */
#include <windows.h>
#include <shellapi.h>
#include <string.h>
#include <wchar.h>

#define LONG_PATH 4096

static const wchar_t *const DAMAGED = L"安装包已损坏或不完整，请重新获取。\nThe installer is damaged or incomplete.";
static const wchar_t *const NO_ROOM = L"无法写入临时文件夹，请检查磁盘空间。\nThe temporary folder can't be written. Is the disk full?";
static const wchar_t *const SETUP_FAILED =
  L"安装未完成。如果该软件正在运行，请先关闭它再重试。\nSetup didn't finish. If the application is running, close it and try again.";

static const wchar_t *const POLICY_FORBIDS =
  L"安装未完成：公司策略不允许运行未签名的 PowerShell 脚本（组策略“启用脚本执行”，ExecutionPolicy）。请联系管理员安装，或放行后再试。\nSetup didn't finish: company policy keeps unsigned PowerShell scripts from running (group policy \"Turn on Script Execution\", ExecutionPolicy). Please ask your administrator.";
/* What PowerShell ends with in that case; see setup-scripts.ts. */
#define EXIT_POLICY 1
#define EXIT_NO_SPACE 3
static const wchar_t *const NO_SPACE = L"安装未完成：磁盘空间不足。\nSetup didn't finish: the disk is full.";

static wchar_t self[LONG_PATH], folder[LONG_PATH], title[512] = L"Setup", script[256];
static char *archiver;
static DWORD archiverSize;

static DWORD endOfProgram(void) {
  BYTE *image = (BYTE *)GetModuleHandleW(NULL);
  IMAGE_NT_HEADERS *headers = (IMAGE_NT_HEADERS *)(image + ((IMAGE_DOS_HEADER *)image)->e_lfanew);
  IMAGE_SECTION_HEADER *sections = IMAGE_FIRST_SECTION(headers);
  DWORD end = 0;
  for (int index = 0; index < headers->FileHeader.NumberOfSections; index++) {
    end = max(end, sections[index].PointerToRawData + sections[index].SizeOfRawData);
  }
  return end;
}

/* The value of a line Key="value". */
static BOOL readSetting(const char *block, const char *opening, wchar_t *value, int room) {
  const char *start = strstr(block, opening);
  const char *end = start ? strchr(start += strlen(opening), '"') : NULL;
  int length = end ? MultiByteToWideChar(CP_UTF8, 0, start, end - start, value, room - 1) : 0;
  if (length > 0) value[length] = 0;
  return length > 0;
}

static BOOL readOwnFile(void) {
  static char block[2048];
  DWORD count;
  GetModuleFileNameW(NULL, self, LONG_PATH);
  HANDLE file = CreateFileW(self, GENERIC_READ, FILE_SHARE_READ, NULL, OPEN_EXISTING, 0, NULL);
  SetFilePointer(file, endOfProgram(), NULL, FILE_BEGIN);
  BOOL isWhole = ReadFile(file, &archiverSize, 4, &count, NULL) && count == 4 &&
                 (archiver = HeapAlloc(GetProcessHeap(), 0, archiverSize)) &&
                 ReadFile(file, archiver, archiverSize, &count, NULL) && count == archiverSize &&
                 ReadFile(file, block, sizeof block - 1, &count, NULL);
  CloseHandle(file);
  return isWhole && readSetting(block, "\nTitle=\"", title, ARRAYSIZE(title)) &&
         readSetting(block, "\nExecuteFile=\"", script, ARRAYSIZE(script));
}

static BOOL writeArchiver(const wchar_t *path) {
  DWORD count;
  HANDLE file = CreateFileW(path, GENERIC_WRITE, 0, NULL, CREATE_NEW, 0, NULL);
  BOOL isWritten = WriteFile(file, archiver, archiverSize, &count, NULL) && count == archiverSize;
  CloseHandle(file);
  return isWritten;
}

/* Hidden, to its end, while the window goes on answering. Answers how it has ended. */
static DWORD run(const wchar_t *program, wchar_t *command, const wchar_t *directory) {
  STARTUPINFOW start = {.cb = sizeof start};
  PROCESS_INFORMATION child;
  DWORD code = 1;
  MSG message;
  if (!CreateProcessW(program, command, NULL, NULL, FALSE, CREATE_NO_WINDOW, NULL, directory, &start, &child)) return 1;
  while (MsgWaitForMultipleObjects(1, &child.hProcess, FALSE, INFINITE, QS_ALLINPUT) == WAIT_OBJECT_0 + 1) {
    while (PeekMessageW(&message, NULL, 0, 0, PM_REMOVE)) DispatchMessageW(&message);
  }
  GetExitCodeProcess(child.hProcess, &code);
  CloseHandle(child.hThread);
  CloseHandle(child.hProcess);
  return code;
}

static HWND showWindow(void) {
  WNDCLASSW kind = {.lpfnWndProc = DefWindowProcW, .lpszClassName = L"Setup", .hCursor = LoadCursorW(NULL, IDC_WAIT)};
  int width = 420, height = 130;
  RECT inside;
  RegisterClassW(&kind);
  HWND window = CreateWindowW(L"Setup", title, WS_CAPTION | WS_VISIBLE, (GetSystemMetrics(SM_CXSCREEN) - width) / 2,
                              (GetSystemMetrics(SM_CYSCREEN) - height) / 2, width, height, NULL, NULL, NULL, NULL);
  GetClientRect(window, &inside);
  HWND text = CreateWindowW(L"STATIC", L"正在安装，请稍候… Installing…", WS_CHILD | WS_VISIBLE | SS_CENTER | SS_CENTERIMAGE,
                            0, 0, inside.right, inside.bottom, window, NULL, NULL, NULL);
  SendMessageW(text, WM_SETFONT, (WPARAM)GetStockObject(DEFAULT_GUI_FONT), TRUE);
  return window;
}

/* Answers what went wrong, or nothing. */
static const wchar_t *unpackAndRun(void) {
  static wchar_t program[LONG_PATH], files[LONG_PATH], command[3 * LONG_PATH];
  _snwprintf(program, LONG_PATH - 1, L"%ls\\7za.exe", folder);
  _snwprintf(files, LONG_PATH - 1, L"%ls\\files", folder);
  if (!writeArchiver(program)) return GetLastError() == ERROR_DISK_FULL ? NO_SPACE : NO_ROOM;
  _snwprintf(command, ARRAYSIZE(command) - 1, L"7za x -t7z -y -ofiles \"%ls\"", self);
  if (run(program, command, folder) != 0) {
    /* The archiver ends alike on a full disk and with a damaged archive, but only a whole one passes its test. */
    _snwprintf(command, ARRAYSIZE(command) - 1, L"7za t -t7z \"%ls\"", self);
    return run(program, command, folder) == 0 ? NO_SPACE : DAMAGED;
  }
  GetSystemDirectoryW(program, MAX_PATH);
  wcscat(program, L"\\cmd.exe");
  _snwprintf(command, ARRAYSIZE(command) - 1, L"cmd /d /c .\\%ls", script);
  DWORD code = run(program, command, files);
  return code == 0 ? NULL : code == EXIT_POLICY ? POLICY_FORBIDS : code == EXIT_NO_SPACE ? NO_SPACE : SETUP_FAILED;
}

static const wchar_t *install(void) {
  DWORD length = GetTempPathW(MAX_PATH, folder);
  _snwprintf(folder + length, 64, L"setup-%lx-%lx", GetCurrentProcessId(), GetTickCount());
  if (!CreateDirectoryW(folder, NULL)) return NO_ROOM;
  HWND window = showWindow();
  const wchar_t *failure = unpackAndRun();
  /* It takes a list of names, which the zeros behind this one end. */
  SHFILEOPSTRUCTW removal = {.wFunc = FO_DELETE, .pFrom = folder, .fFlags = FOF_NO_UI};
  SHFileOperationW(&removal);
  DestroyWindow(window);
  return failure;
}

int WINAPI wWinMain(HINSTANCE instance, HINSTANCE previous, wchar_t *arguments, int show) {
  const wchar_t *failure = readOwnFile() ? install() : DAMAGED;
  if (failure) MessageBoxW(NULL, failure, title, MB_ICONERROR | MB_SETFOREGROUND);
  return failure != NULL;
}
