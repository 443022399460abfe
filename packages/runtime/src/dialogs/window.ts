import { randomBytes } from 'node:crypto';
import { guardNavigation } from '../guard/index.ts';
import { serveInner } from '../server/index.ts';
import type { AppWindow } from '../types.ts';
import { openPage, type Page, stage } from '../windows/index.ts';
import { dialogStyle } from './style.ts';

/** Runs in the dialog's page; whatever it needs comes with `given`, and it may call the functions that answer it. */
// biome-ignore lint/suspicious/noExplicitAny: each dialog has fields and functions of its own.
export type DialogScript = (given: any, call: (name: string, ...args: unknown[]) => Promise<any>) => void;

export interface DialogPage<T> {
  title: string;
  width: number;
  height: number;
  script: DialogScript;
  given: unknown;
  /** What the page may ask for; `done` ends the dialog. */
  // biome-ignore lint/suspicious/noExplicitAny: see above.
  answers: Record<string, (...args: any[]) => unknown>;
  cancelled: T;
}

const inScript = (value: unknown) => JSON.stringify(value).replaceAll('<', '\\u003c');
const inText = (text: string) => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;');

function source({ title, script, given }: DialogPage<unknown>, nonce: string): string {
  return `<!doctype html><meta charset="utf-8"><title>${inText(title)}</title><style>${dialogStyle}</style><body>
<script nonce="${nonce}">{
const waiting = [];
const call = (name, ...args) => new Promise((resolve, reject) => {
  const id = waiting.push({ resolve, reject }) - 1;
  tell(JSON.stringify({ id, name, args }));
});
globalThis.settle = (id, fault, value) => fault ? waiting[id].reject(new Error(fault)) : waiting[id].resolve(value);
(${script})(${inScript(given)}, call);
}</script>`;
}

/** Shows a dialog in a small window of the application's own and gives what the user chose. */
export async function showDialogPage<T>(parent: AppWindow | null, dialog: DialogPage<T>): Promise<T> {
  const there = await stage;
  const nonce = randomBytes(12).toString('hex');
  const served = serveInner(() => ({
    status: 200,
    headers: {
      'Content-Type': 'text/html; charset=utf-8',
      'Content-Security-Policy': `default-src 'none'; style-src 'unsafe-inline'; script-src 'nonce-${nonce}'`,
    },
    body: source(dialog, nonce),
  }));
  const chosen = Promise.withResolvers<T>();
  const arrived = Promise.withResolvers<Page>();
  const around = parent?.bounds() ?? { x: 100, y: 100, width: 1200, height: 800 };
  const { width, height } = dialog;
  const x = Math.max(0, Math.round(around.x + (around.width - width) / 2));
  const y = Math.max(0, Math.round(around.y + (around.height - height) / 3));

  const answer = async (page: Page, payload: string) => {
    const { id, name, args } = JSON.parse(payload);
    if (name === 'done') return chosen.resolve(args[0]);
    const result = await Promise.resolve(dialog.answers[name]?.(...args)).then(
      (value) => [null, value ?? null],
      (error) => [error.message, null],
    );
    await page.evaluate(`settle(${id}, ${result.map((part) => JSON.stringify(part)).join(', ')})`);
  };

  let guard: ReturnType<typeof guardNavigation>;
  const page = await openPage(there, {
    address: served.address,
    bounds: { x, y, width, height },
    hidden: false,
    background: false,
    focused: true,
    prepare(page) {
      guard = guardNavigation(there.browser, page.id, served.address);
      // Without the first, the binding is gone when the page changes its process.
      return [page.send('Runtime.enable'), page.send('Runtime.addBinding', { name: 'tell' })];
    },
    hear(event) {
      guard(event);
      if (event.method === 'Runtime.bindingCalled')
        arrived.promise.then((page) => answer(page, event.params.payload)).catch(() => {});
    },
    gone: () => chosen.resolve(dialog.cancelled),
  });
  arrived.resolve(page);
  const close = () => there.browser.send('Target.closeTarget', { targetId: page.id }).catch(() => {});
  const stops = [
    // The window behind gives way until the dialog is answered.
    parent?.on('focus', () => there.browser.send('Target.activateTarget', { targetId: page.id }).catch(() => {})),
    parent?.on('closed', close),
  ];
  try {
    return await chosen.promise;
  } finally {
    for (const stop of stops) stop?.();
    served.end();
    close();
  }
}
