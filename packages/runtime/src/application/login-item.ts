import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { windowsProgram } from '../system-programs/index.ts';
import { getFolder } from './folders.ts';
import { startCommand, windowsLine } from './start-command.ts';

/** What the system runs when the user logs in. */
interface Item {
  exists(): boolean;
  write(command: string[]): void;
  remove(): void;
}

const inFile = (path: string, text: (command: string[]) => string): Item => ({
  exists: () => existsSync(path),
  write(command) {
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, text(command));
  },
  remove: () => rmSync(path, { force: true }),
});

/** A value of a desktop entry, in which a backslash begins an escape. */
export const entryValue = (text: string): string => text.replaceAll('\\', '\\\\');

/** How a desktop entry names its program: nothing is tried without that, as after its removal. */
export const entryCommand = (command: string[], more = ''): string => {
  const quoted = command.map((part) => `"${part.replace(/["`$\\]/g, '\\$&').replaceAll('%', '%%')}"`).join(' ');
  return `TryExec=${entryValue(command[0] ?? '')}\nExec=${entryValue(quoted)}${more}`;
};

export const autostartEntry = (command: string[]): string =>
  `[Desktop Entry]\nType=Application\nName=Lumivane\n${entryCommand(command)}\nTerminal=false\n`;

const xml = (text: string) => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');

/** An installed application starts by a script that ends at once; without the last entry the system would end all else, too. */
const launchAgent = (command: string[]): string => `<?xml version="1.0" encoding="UTF-8"?>
<plist version="1.0"><dict>
<key>Label</key><string>lumivane</string>
<key>ProgramArguments</key><array>${command.map((part) => `<string>${xml(part)}</string>`).join('')}</array>
<key>RunAtLoad</key><true/>
<key>AbandonProcessGroup</key><true/>
</dict></plist>
`;

const runKey = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Run';
const registry = (...args: string[]) =>
  execFileSync(windowsProgram('reg.exe'), args, { stdio: 'pipe', windowsHide: true });

const inRegistry: Item = {
  exists() {
    try {
      registry('query', runKey, '/v', 'Lumivane');
      return true;
    } catch {
      return false;
    }
  },
  write(command) {
    registry('add', runKey, '/v', 'Lumivane', '/d', windowsLine(command), '/f');
  },
  remove: () => void registry('delete', runKey, '/v', 'Lumivane', '/f'),
};

function systemItem(): Item {
  // An isolated instance keeps its item to itself, where no system looks.
  if (process.env.KQ_USER_DATA) return inFile(join(getFolder('userData'), 'autostart.desktop'), autostartEntry);
  if (process.platform === 'win32') return inRegistry;
  if (process.platform === 'darwin')
    return inFile(join(homedir(), 'Library', 'LaunchAgents', 'lumivane.plist'), launchAgent);
  return inFile(join(getFolder('appData'), 'autostart', 'lumivane.desktop'), autostartEntry);
}

/** Whether the application starts when the user logs in; false when the system can't tell. */
export function loginItem(): boolean {
  try {
    return systemItem().exists();
  } catch {
    return false;
  }
}

export function setLoginItem(on: boolean, args: string[] = []): void {
  const item = systemItem();
  if (on) item.write([...startCommand(), ...args]);
  else if (item.exists()) item.remove();
}
