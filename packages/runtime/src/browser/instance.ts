import { spawn } from 'node:child_process';
import { mkdirSync } from 'node:fs';
import type { Readable, Writable } from 'node:stream';
import { findBrowser } from './find.ts';
import { browserFlags, type LaunchOptions } from './flags.ts';
import { connect, type Protocol } from './protocol.ts';

export interface Exit {
  code: number | null;
  signal: string | null;
  /** The last lines that the browser wrote. */
  said: string;
}

export interface Instance extends Protocol {
  readonly ended: Promise<Exit>;
  /** Ends the browser after it has written cookies and local storage. */
  close(): Promise<void>;
}

const patience = 5000;

/** Starts a browser. It ends by itself when this process does, since its pipe closes then. */
export function launch(options: LaunchOptions): Instance {
  mkdirSync(options.profile, { recursive: true });
  const child = spawn(findBrowser(), browserFlags(options), {
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    // Ctrl+C in a terminal is for this process, which then ends the browser in good order.
    detached: process.platform !== 'win32',
  });
  const [, , errors, output, input] = child.stdio as [null, null, Readable, Writable, Readable];
  let said = '';
  errors.on('data', (data) => {
    said = (said + data).slice(-2000);
  });
  const protocol = connect(input, output);
  const ended = new Promise<Exit>((resolve) => {
    child.on('error', (error) => resolve({ code: null, signal: null, said: error.message }));
    // What it says about missing parts of the desktop is of no use to anybody.
    const telling = () =>
      said
        .split('\n')
        .filter((line) => line && !/dbus/i.test(line))
        .join('\n');
    child.on('exit', (code, signal) => resolve({ code, signal, said: telling() }));
  });
  return {
    ...protocol,
    ended,
    async close() {
      protocol.send('Browser.close').catch(() => {});
      const timer = setTimeout(() => child.kill('SIGKILL'), patience);
      await ended;
      clearTimeout(timer);
    },
  };
}
