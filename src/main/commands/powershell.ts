/** In characters. Windows starts no program with a line of 32,768, in which quotes may take twice their room. */
const MAX_LINE = 15_000;

const INPUT = '[Console]::OpenStandardInput()';

/**
 * Windows would print in its old code page, and take files in UTF-8 for that. With the second line the shell waits for
 * the end of its input: what it starts before a job holds it could not be stopped. Where a policy restricts scripts, both
 * fail, and the command runs all the same.
 */
const PRELUDE = `try { $OutputEncoding=[Console]::OutputEncoding=New-Object Text.UTF8Encoding $false; if ($PSVersionTable.PSVersion.Major -lt 6) { $PSDefaultParameterValues['*:Encoding']='utf8' } } catch {}`;
const WAITING = `${PRELUDE}; try { [void]${INPUT}.ReadByte() } catch {}`;

/** The last line makes the exit code that of the command. */
const READING = `${PRELUDE}
$LumivaneLine=(New-Object IO.StreamReader(${INPUT}, [Text.Encoding]::UTF8)).ReadToEnd()
if ($null -eq $LumivaneLine) { exit 1 }
Invoke-Expression "$LumivaneLine\`n\`n\`$LumivaneFailed=-not \`$?"
if ($LumivaneFailed) { Get-Item 'lumivane:' -ErrorAction Ignore }`;

/** How PowerShell gets a command line: as an argument, or as its input where that can't be. */
export function forPowerShell(line: string): { script: string; input: string } {
  // These have to stand before all else.
  const isFirst = /^\s*(?:using\s|param\s*\()/i.test(line);
  const isLong = line.length > MAX_LINE && !line.includes('\0');
  return isFirst || isLong ? { script: READING, input: line } : { script: `${WAITING}\n${line}`, input: '' };
}

/** Profiles may print, or ask. By itself Windows refuses all scripts, and with them `npm`, which is one there. */
export const powershellArgs = (script: string): string[] => [
  ...['-NoProfile', '-ExecutionPolicy', 'RemoteSigned', '-InputFormat', 'None'],
  ...['-Command', script],
];
