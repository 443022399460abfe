/*
 * Turns one-way messages to the app into calls with answers. Each request posts a fresh id and
 * parks a callback under it in the waiting map; the app answers through the global function with
 * the same id. installShellAnswers has to run before an answer comes, or the request ends in its
 * timeout.
 */
import type { PageLogin } from './login.ts';

// The phone app around this page. It signs for the page, which then holds no login of its own, and hears where the user is.

const SHELL_TIMEOUT_MS = 20_000;

interface ShellGlobals {
  JXBridge?: { post(text: string): void };
  __jxSigned?: (id: number, answer: unknown) => void;
}

const page = globalThis as ShellGlobals;
const waiting = new Map<number, (answer: Record<string, unknown>) => void>();
let count = 0;

/** Does nothing in a plain browser. */
export function tellApp(type: string, members: Record<string, unknown> = {}): void {
  page.JXBridge?.post(JSON.stringify({ type, ...members }));
}

export function installShellAnswers(): void {
  page.__jxSigned = (id, answer) => {
    // An answer after the timeout finds no entry and is dropped.
    waiting.get(id)?.((answer ?? {}) as Record<string, unknown>);
    waiting.delete(id);
  };
}

function askShell(op: 'ticket' | 'check', members: Record<string, unknown> = {}): Promise<Record<string, unknown>> {
  const id = ++count;
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => {
      waiting.delete(id);
      reject(new Error('shell timeout'));
    }, SHELL_TIMEOUT_MS);
    waiting.set(id, (answer) => {
      clearTimeout(timer);
      resolve(answer);
    });
    tellApp('remote-sign', { id, op, ...members });
  });
}

export const shellLogin: PageLogin = {
  async authStatus() {
    // A timeout becomes an empty status and so 0, which keeps a silent app apart from a refused
    // login, 401.
    const { status } = await askShell('check').catch(() => ({ status: '' }));
    if (status === 'ok') return 200;
    return ['revoked', 'expired', 'v1-locked'].includes(String(status)) ? 401 : 0;
  },
  async getTicket(cid) {
    const { ticket, s, error = '?' } = await askShell('ticket', { cid });
    // An answer without a ticket rejects with the app's error, or "?" if it named none.
    if (typeof ticket !== 'string') throw new Error(`ticket ${error}`);
    return { ticket, s: typeof s === 'string' ? s : undefined };
  },
};
