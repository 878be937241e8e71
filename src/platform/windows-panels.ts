import type { FileFilter, Question } from "./dialogs.ts";
import type { Asked } from "./mac-panels.ts";
import { runPowerShell } from "./powershell.ts";

/**
 * Windows lets no program come forward by itself while another one is used: it would only blink in the taskbar.
 * What has a part in the input of that one can.
 */
const FORWARD = `
Add-Type -Namespace Own -Name Windows -MemberDefinition '
  [DllImport("user32.dll")] public static extern bool SetProcessDPIAware();
  [DllImport("user32.dll")] public static extern IntPtr GetForegroundWindow();
  [DllImport("user32.dll")] public static extern int GetWindowThreadProcessId(IntPtr window, IntPtr pid);
  [DllImport("kernel32.dll")] public static extern int GetCurrentThreadId();
  [DllImport("user32.dll")] public static extern bool AttachThreadInput(int thread, int to, bool isOn);
  [DllImport("user32.dll")] public static extern bool SetForegroundWindow(IntPtr window);'
function Forward($window) {
  $mine = [Own.Windows]::GetCurrentThreadId()
  $used = [Own.Windows]::GetWindowThreadProcessId([Own.Windows]::GetForegroundWindow(), [IntPtr]::Zero)
  [void][Own.Windows]::AttachThreadInput($mine, $used, $true)
  [void][Own.Windows]::SetForegroundWindow($window)
  [void][Own.Windows]::AttachThreadInput($mine, $used, $false)
}`;

/** Brings the window of a program forward. */
export async function bringForward(pid: number): Promise<void> {
  await runPowerShell(`${FORWARD}\nForward (Get-Process -Id $asked).MainWindowHandle`, pid);
}

/** What is shown before `$front` has the keyboard: else a file's new name would go to the page. */
const IN_FRONT = `
Add-Type -AssemblyName System.Windows.Forms
try {
  ${FORWARD}
  [void][Own.Windows]::SetProcessDPIAware() # else all is blurred on most laptops
} catch {}
[Windows.Forms.Application]::EnableVisualStyles()
$front = New-Object Windows.Forms.Form
$front.FormBorderStyle = 'None'
$front.StartPosition = 'CenterScreen'
$front.ShowInTaskbar = $false
$front.Opacity = 0
$front.Width = 1
$front.Height = 1
$front.TopMost = $true
$front.Show()
try { Forward $front.Handle } catch {}`;

const CHOOSE = `${IN_FRONT}
if ($asked.isFolder) {
  $dialog = New-Object Windows.Forms.FolderBrowserDialog
  $dialog.SelectedPath = $asked.folder
} else {
  if ($asked.isSaving) {
    $dialog = New-Object Windows.Forms.SaveFileDialog
    $dialog.FileName = $asked.name
  } else {
    $dialog = New-Object Windows.Forms.OpenFileDialog
    $dialog.Multiselect = $asked.multi
  }
  $dialog.InitialDirectory = $asked.folder
  $dialog.Filter = $asked.filter
}
if ($dialog.ShowDialog($front) -eq 'OK') {
  if ($asked.isFolder) { Say $dialog.SelectedPath } else { Say ($dialog.FileNames -join '|') }
}`;

let isOpen = false;

/** Lets the user of Windows choose files, a folder or a name to save by; gives nothing when they cancel. */
export async function chooseOnWindows(asked: Asked): Promise<string[] | undefined> {
  if (isOpen) return; // it takes a second to come, and the button was pressed again
  const { isSaving, folder, name = "", files = false, folders = false, multi = false } = asked;
  const isFolder = folders && !files;
  const filter = asked.filters.map(filterText).join("|");
  isOpen = true;
  const asking = runPowerShell(CHOOSE, { isSaving, isFolder, folder, name, multi, filter });
  const chosen = await asking.finally(() => {
    isOpen = false;
  });
  return chosen ? chosen.split("|") : undefined; // no path there holds that sign
}

function filterText({ name, extensions }: FileFilter): string {
  return `${name.replaceAll("|", " ")}|${extensions.map((one) => `*.${one}`).join(";")}`;
}

const TELL = `${IN_FRONT}
[void][Windows.Forms.MessageBox]::Show($front, $asked.text, $asked.title, 'OK', 'Error')`;

/** Tells what can't be asked, as no window of our own can open. It is taken as cancelled. */
export async function tellOnWindows(question: Question, title: string): Promise<number> {
  const { message, detail = "", cancelId, signal } = question;
  const text = `${message}\n\n${detail}`.trim();
  await runPowerShell(TELL, { text, title }, signal).catch((error) => {
    if (!signal?.aborted) throw error;
  });
  return cancelId;
}
