// What the keychain's library needs, a new Windows lacks. The PowerShell that is there anyway has the same in reach.
import { powershell } from '../shell/index.ts';
import { KeychainRefused, type KeyStore } from './encryption.ts';
import { decodeKey, keyInFile } from './key-stores.ts';

/** Milliseconds, in which PowerShell may also compile the class below. */
const PATIENCE = 30_000;

/** Gives what a script writes, of which the input is its first line. */
export type Ask = (script: string, input: string) => Promise<string>;

const ask: Ask = (script, input) =>
  powershell(script, PATIENCE, input).catch((error) => {
    throw new KeychainRefused('unreachable', error);
  });

/** No command gets the secret: where a policy has commands logged, that is done with all that they are given. */
export const protectionScript = (how: 'Protect' | 'Unprotect'): string => `Add-Type -AssemblyName System.Security
$text = [Console]::In.ReadLine()
try {
  $data = [Security.Cryptography.ProtectedData]::${how}([Convert]::FromBase64String($text), $null, 'CurrentUser')
  $text = [Convert]::ToBase64String($data)
} catch { $text = '!{0:X8}' -f $_.Exception.GetBaseException().HResult }
[Console]::Out.Write($text)`;

/** Windows' numbers for data that is damaged, or was protected for another user or on another computer. */
const LOST = ['!8009000B', '!80090005', '!8007000D', '!80070057', '!80131537'];

/** A file that Windows protects with the user's own sign-in. */
export function keyInProtectedFile(path: () => string, run = ask): KeyStore {
  async function change(how: 'Protect' | 'Unprotect', text: string): Promise<string> {
    const changed = await run(protectionScript(how), text);
    if (how === 'Unprotect' && LOST.includes(changed)) return '';
    if (changed && !changed.startsWith('!')) return changed;
    throw new KeychainRefused('locked', new Error(`Windows’ data protection answered "${changed}"`));
  }
  return keyInFile(path, {
    encode: (key) => change('Protect', key.toString('base64')),
    decode: async (text) => decodeKey(await change('Unprotect', text)),
  });
}

export const CREDENTIAL_CS = `using System;
using System.ComponentModel;
using System.Runtime.InteropServices;

public static class LumivaneCredential {
  [DllImport("advapi32.dll", CharSet = CharSet.Unicode, SetLastError = true)] static extern bool CredReadW(string target, int type, int flags, out IntPtr found);
  [DllImport("advapi32.dll")] static extern void CredFree(IntPtr found);
  const int GENERIC = 1, NOT_FOUND = 1168, SIZE_AT = 32, TEXT_AT = 40;

  public static string Read(string target) {
    IntPtr found;
    if (!CredReadW(target, GENERIC, 0, out found)) {
      int fault = Marshal.GetLastWin32Error();
      if (fault == NOT_FOUND) return "";
      throw new Win32Exception(fault);
    }
    string text = Marshal.PtrToStringUni(Marshal.ReadIntPtr(found, TEXT_AT), Marshal.ReadInt32(found, SIZE_AT) / 2);
    CredFree(found);
    return text;
  }
}`;

export const credentialScript = (target: string): string =>
  `Add-Type -TypeDefinition @'\n${CREDENTIAL_CS}\n'@\n[Console]::Out.Write([LumivaneCredential]::Read('${target}'))`;

/** What the library has put into Windows' credential store, read without it. */
export const readCredential = (service: string, user: string): Promise<string> =>
  ask(credentialScript(`${user}.${service}`), '');
