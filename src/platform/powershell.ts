import { run } from "./run.ts";

/** Has a script end at its first fault and say that alone: the console's own encoding lacks most letters. */
export const SAY_FAULT = `$ErrorActionPreference = 'Stop'; $ProgressPreference = 'SilentlyContinue'; trap {
  $fault = [Text.Encoding]::UTF8.GetBytes($_.Exception.Message)
  [Console]::OpenStandardError().Write($fault, 0, $fault.Length)
  exit 1
}`;

const SETUP = `
${SAY_FAULT}
$WarningPreference = 'SilentlyContinue' # they would stand among what is said
function Say($text) {
  $bytes = [Text.Encoding]::UTF8.GetBytes($text)
  [Console]::OpenStandardOutput().Write($bytes, 0, $bytes.Length)
}`;

/** How the PowerShell that every Windows has (5.1) is started with a script, which finds `$asked` there. */
export function powerShell(script: string, asked: unknown): [program: string, args: string[]] {
  // It takes each of these signs for the end of a text, unless it comes twice.
  const text = JSON.stringify(asked).replaceAll(/['\u2018-\u201b]/g, "$&$&");
  const whole = `${SETUP}\n$asked = ConvertFrom-Json '${text}'\n${script}`;
  const encoded = Buffer.from(whole, "utf16le").toString("base64");
  return ["powershell.exe", ["-NoProfile", "-NonInteractive", "-Sta", "-EncodedCommand", encoded]];
}

/** Runs a script of Windows to its end and returns the text that it said. */
export async function runPowerShell(script: string, asked: unknown, signal?: AbortSignal) {
  return String(await run(...powerShell(script, asked), signal));
}
