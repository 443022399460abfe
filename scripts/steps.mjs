import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';

export const root = fileURLToPath(new URL('..', import.meta.url));

// Each running step listens for the end, and the checks all run at once.
process.setMaxListeners(0);

const windows = process.platform === 'win32';
/** A line for the shell, by which alone Windows runs the tools' scripts. */
const lineOf = (parts) => parts.map((part) => (/[^\w.:\\/=-]/.test(part) ? `"${part}"` : part)).join(' ');

/** Runs one program of the project to its end; gives its exit code and what it printed. */
export function step(command, args, { show = false } = {}) {
  return new Promise((resolve) => {
    const options = { cwd: root, stdio: show ? 'inherit' : ['ignore', 'pipe', 'pipe'], shell: windows };
    const child = windows ? spawn(lineOf([command, ...args]), [], options) : spawn(command, args, options);
    const end = () => child.kill();
    process.on('SIGTERM', end);
    let output = '';
    child.stdout?.on('data', (data) => {
      output += data;
    });
    child.stderr?.on('data', (data) => {
      output += data;
    });
    child.on('error', (error) => resolve({ code: 1, output: String(error) }));
    child.on('close', (code) => {
      process.off('SIGTERM', end);
      resolve({ code: code ?? 1, output });
    });
  });
}

export const tool = (name) => join(root, 'node_modules', '.bin', name);
