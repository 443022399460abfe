// What runs as administrator when the display driver is installed, and how it gets there.
//
// Every program of the user can write to the user's folders, and change the user's variables. So nothing that it could
// swap is run or written to with those rights: the elevated command line holds the script's digest, the script holds the
// package's, each is read once and used as it was read, and all that the script makes lies where only administrators write.
import { addType } from './csharp.ts';
import { VDD_HWID, VDD_NAMES } from './devices.ts';
import { encodeScript, psQuote } from './powershell.ts';
import { SETUP_CS } from './setup-class.ts';

/** The machine's own, also for a program that the system emulates. */
export const ARCH_PS = `$place = 'HKLM:\\SYSTEM\\CurrentControlSet\\Control\\Session Manager\\Environment'
[Console]::Out.Write((Get-ItemProperty -LiteralPath $place).PROCESSOR_ARCHITECTURE)
`;

const DIGEST =
  "[BitConverter]::ToString([System.Security.Cryptography.SHA256]::Create().ComputeHash($bytes)).Replace('-', '')";
/** For administrators and the system alone. */
const OWN_FOLDER = 'O:BAG:BAD:(A;OICI;FA;;;BA)(A;OICI;FA;;;SY)';
/** Users may also read and delete it. */
const OWN_LOG = 'O:BAG:BAD:(A;;FA;;;BA)(A;;FA;;;SY)(A;;0x130089;;;BU)';

/**
 * Installs the driver from a package of this digest. What it does is in a log of the given name in the system's folder
 * `Logs`, for whoever started it to read and remove.
 */
export const installScript = (zip: string, sha256: string, log: string): string => `$ErrorActionPreference = 'Stop'
$ProgressPreference = 'SilentlyContinue'
$env:PSModulePath = "$PSHOME\\Modules"
$windows = [Environment]::GetFolderPath('Windows')
$system = [Environment]::SystemDirectory
$log = "$windows\\Logs\\" + ${psQuote(log)}
$work = "$windows\\Temp\\jx-vdd-" + [Guid]::NewGuid().ToString('N')
$hwid = ${psQuote(VDD_HWID)}

function Write-Log([string]$text) {
  [System.IO.File]::AppendAllText($log, ($text -replace '\\s+', ' ') + [Environment]::NewLine)
}
function Test-Current($device) { @($device.HardwareID) -contains $hwid }
function New-Rights($kind, $rules) {
  $rights = New-Object "System.Security.AccessControl.$kind"
  $rights.SetSecurityDescriptorSddlForm($rules)
  # Users may add files to the folder above, and that would be inherited.
  $rights.SetAccessRuleProtection($true, $false)
  $rights
}
function Get-Devices { Get-PnpDevice -PresentOnly -ErrorAction SilentlyContinue }

$rights = New-Rights 'FileSecurity' '${OWN_LOG}'
[System.IO.File]::Create($log, 4096, [System.IO.FileOptions]::None, $rights).Dispose()

$code = 1
try {
  $rights = New-Rights 'DirectorySecurity' '${OWN_FOLDER}'
  [void][System.IO.Directory]::CreateDirectory($work, $rights)
  # The compiler's files must not lie in the user's folder either.
  $env:TEMP = $work
  $env:TMP = $work

  $bytes = [System.IO.File]::ReadAllBytes(${psQuote(zip)})
  $digest = ${DIGEST}
  if ($digest -ne ${psQuote(sha256.toUpperCase())}) { throw "sha256 $digest" }
  [System.IO.File]::WriteAllBytes("$work\\vdd.zip", $bytes)
  Add-Type -AssemblyName System.IO.Compression.FileSystem
  [System.IO.Compression.ZipFile]::ExtractToDirectory("$work\\vdd.zip", "$work\\package")
  $package = "$work\\package\\VirtualDisplayDriver"
  $inf = "$package\\MttVDD.inf"
  if (-not [System.IO.File]::Exists($inf)) { throw 'MttVDD.inf not found in the package' }

  $keys = Get-ItemProperty -Path 'HKLM:\\SOFTWARE\\*\\VirtualDisplayDriver' -ErrorAction SilentlyContinue
  $settings = [string]($keys | Where-Object { $_.VDDPATH } | Select-Object -First 1).VDDPATH
  if (-not $settings) { $settings = 'C:\\VirtualDisplayDriver' }
  if (-not [System.IO.File]::Exists("$settings\\vdd_settings.xml")) {
    [void][System.IO.Directory]::CreateDirectory($settings)
    [System.IO.File]::Copy("$package\\vdd_settings.xml", "$settings\\vdd_settings.xml")
    Write-Log "settings $settings"
  }

  $found = @(Get-Devices | Where-Object {
    (Test-Current $_) -or (@(${VDD_NAMES.map(psQuote).join(', ')}) -contains ([string]$_.FriendlyName).Trim()) -or ($_.InstanceId -like '*MttVDD*')
  })
  $old = @($found | Where-Object { -not (Test-Current $_) })
  $current = @($found | Where-Object { Test-Current $_ })
  if ($old.Count -gt 0) {
    Write-Log ('RESULT OLD ' + (($old | ForEach-Object { "$($_.FriendlyName) ($($_.InstanceId))" }) -join ', '))
    $code = 4
  } else {
    $restart = $false
    if ($current.Count -gt 0) {
      Write-Log ('existing ' + (($current | ForEach-Object { "$($_.InstanceId) $($_.Status)" }) -join ', '))
      # What a program writes to its error output would end the script.
      $ErrorActionPreference = 'Continue'
      $said = (& "$system\\pnputil.exe" /add-driver $inf /install 2>&1 | Out-String).Trim()
      $ended = $LASTEXITCODE
      $ErrorActionPreference = 'Stop'
      Write-Log "pnputil $ended $said"
      $restart = $ended -eq 3010
      foreach ($device in $current) {
        if ($device.Status -ne 'OK') {
          Enable-PnpDevice -InstanceId $device.InstanceId -Confirm:$false -ErrorAction SilentlyContinue
        }
      }
    } else {
      ${addType(SETUP_CS)}
      $ended = [JxVddSetup]::Install($inf, $hwid)
      Write-Log "setupapi $ended"
      $restart = $ended -eq 3010
      if ($ended -ne 0 -and -not $restart) { throw ('SetupAPI 0x{0:x8}' -f $ended) }
    }
    $states = @()
    for ($look = 0; $look -lt 20 -and $states -notcontains 'OK'; $look++) {
      if ($look -gt 0) { Start-Sleep -Milliseconds 500 }
      $states = @(Get-Devices | Where-Object { Test-Current $_ } | ForEach-Object { [string]$_.Status })
    }
    if ($states -contains 'OK') {
      Write-Log 'RESULT OK'
      $code = 0
    } elseif ($restart) {
      Write-Log 'RESULT REBOOT'
      $code = 3010
    } else { throw ('device status: ' + ($states -join ', ')) }
  }
} catch {
  Write-Log "RESULT ERR $($_.Exception.Message)"
} finally {
  Remove-Item -LiteralPath $work -Recurse -Force -ErrorAction SilentlyContinue
}
exit $code
`;

/** Runs the script's text only if it has this digest, from the one time it was read. */
const elevatedCommand = (script: string, sha256: string): string => `$ErrorActionPreference = 'Stop'
$bytes = [System.IO.File]::ReadAllBytes(${psQuote(script)})
$digest = ${DIGEST}
if ($digest -ne ${psQuote(sha256)}) { exit 1 }
& ([ScriptBlock]::Create([System.Text.Encoding]::UTF8.GetString($bytes).TrimStart([char]0xFEFF)))
`;

/** Asks the user for administrator rights, runs the script with them and tells how it ended. */
export const launcherScript = (
  script: string,
  sha256: string,
): string => `$start = New-Object System.Diagnostics.ProcessStartInfo
$start.FileName = [Environment]::SystemDirectory + '\\WindowsPowerShell\\v1.0\\powershell.exe'
$start.Arguments = '-NoProfile -NonInteractive -ExecutionPolicy Bypass -EncodedCommand ${encodeScript(elevatedCommand(script, sha256))}'
$start.Verb = 'runas'
$start.UseShellExecute = $true
$start.WindowStyle = [System.Diagnostics.ProcessWindowStyle]::Hidden
try {
  $process = [System.Diagnostics.Process]::Start($start)
  $process.WaitForExit()
  $answer = "EXIT $($process.ExitCode)"
} catch {
  $answer = "ERR $($_.Exception.GetBaseException().Message)"
  # The user has said no. Only this number says so in every language.
  for ($cause = $_.Exception; $cause; $cause = $cause.InnerException) {
    if ($cause -is [System.ComponentModel.Win32Exception] -and $cause.NativeErrorCode -eq 1223) { $answer = 'CANCEL' }
  }
}
[Console]::Out.Write($answer)
`;

export type InstallResult =
  | { ok: true; reboot: boolean }
  | {
      ok: false;
      error: string /** The user declined. */;
      cancelled?: true /** An old driver is in the way. */;
      old?: true;
    };

const CANCELLED = /cancel|取消|キャンセル|abgebrochen|annul/i;

/** What came of it, from the launcher's answer and the log of the elevated script. */
export function parseInstallResult(output: string, log: string): InstallResult {
  const answer = output.trim();
  if (answer.startsWith('CANCEL') || (answer.startsWith('ERR ') && CANCELLED.test(answer)))
    return { ok: false, error: 'cancelled', cancelled: true };
  const lines = log
    .replace(/^\ufeff/, '')
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean);
  const result = lines.findLast((line) => line.startsWith('RESULT ')) ?? '';
  const rest = result.slice('RESULT ERR'.length).trim();
  if (result === 'RESULT OK') return { ok: true, reboot: false };
  if (result === 'RESULT REBOOT') return { ok: true, reboot: true };
  if (result.startsWith('RESULT OLD')) return { ok: false, error: rest || 'old', old: true };
  if (result.startsWith('RESULT ERR')) return { ok: false, error: rest || 'error' };
  if (answer.startsWith('ERR ')) return { ok: false, error: answer.slice(4).trim() };
  if (answer.startsWith('EXIT')) {
    const exit = `exit ${answer.slice(4).trim() || '?'}`;
    return { ok: false, error: [exit, ...lines.slice(-1)].join(': ') };
  }
  return { ok: false, error: answer.slice(0, 300) || 'no result' };
}
