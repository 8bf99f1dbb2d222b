/* Oltrane.exe: starts the runtime beside it without a console window, and says so when that fails unseen. */
#include <windows.h>
#include <wchar.h>

#define LONG_PATH 4096
/* What ends later has started. */
#define START_MS 30000
/* The application has shown the failure in a window of its own; see start-failure.ts. */
#define EXIT_TOLD 3

int WINAPI wWinMain(HINSTANCE instance, HINSTANCE previous, wchar_t *arguments, int show) {
  static wchar_t here[LONG_PATH], home[LONG_PATH], data[LONG_PATH], runtime[LONG_PATH], text[32768];
  STARTUPINFOW start = {.cb = sizeof start};
  PROCESS_INFORMATION child;
  DWORD code = 1;

  /* The application asks for a box that it can't show itself; see message-alone.ts. */
  if (GetEnvironmentVariableW(L"OLTRANE_MESSAGE", text, ARRAYSIZE(text))) {
    MessageBoxW(NULL, text, L"Oltrane", MB_ICONERROR | MB_SETFOREGROUND);
    return 0;
  }

  GetModuleFileNameW(NULL, here, LONG_PATH);
  *wcsrchr(here, L'\\') = 0;
  _snwprintf(runtime, LONG_PATH - 1, L"%ls\\resources\\runtime\\node.exe", here);
  _snwprintf(text, ARRAYSIZE(text) - 1, L"\"%ls\" \"%ls\\resources\\app\\build\\main\\index.js\" %ls", runtime, here, arguments);
  /* Each file that lies on a server which hangs keeps one of the runtime's few threads. */
  SetEnvironmentVariableW(L"UV_THREADPOOL_SIZE", L"32");
  const wchar_t *directory = GetEnvironmentVariableW(L"USERPROFILE", home, LONG_PATH) ? home : here;
  if (CreateProcessW(runtime, text, NULL, NULL, FALSE, CREATE_NO_WINDOW, NULL, directory, &start, &child)) {
    if (WaitForSingleObject(child.hProcess, START_MS) == WAIT_TIMEOUT) return 0;
    GetExitCodeProcess(child.hProcess, &code);
  }
  if (code == 0 || code == EXIT_TOLD) return code;

  if (!GetEnvironmentVariableW(L"QUOR_VANE_USER_DATA", data, LONG_PATH)) {
    ExpandEnvironmentStringsW(L"%APPDATA%\\Oltrane", data, LONG_PATH);
  }
  _snwprintf(text, ARRAYSIZE(text) - 1, L"软件无法启动，详细信息见日志。\nThe application could not start. See its log.\n\n%ls\\app.log", data);
  MessageBoxW(NULL, text, L"Oltrane", MB_ICONERROR | MB_SETFOREGROUND);
  return code;
}
