/*
 * Runs jobs on PDFs in one hidden window, which opens with the first job and is destroyed when it
 * has been idle. `run` numbers a job, sends it once the page listens and waits for a promise that
 * `answered` resolves. Closing the window, for whatever reason, rejects the jobs that still wait.
 */
import type { PdfJob, PdfJobResult } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { type AppWindow, openWindow, type Sender } from '@lumivane/runtime';
import { sendTo } from '../channels/index.ts';
import type { WindowRole } from '../window-list/index.ts';

const IDLE = 60_000;
const PATIENCE = 600_000;
/**
 * Jobs count from 1, so this id is free for the page to say that it is ready.
 */
const LISTENING = 0;

/** The hidden window that reads documents for the index, with the same readers that show them. */
export function createPdfWindow() {
  const waiting = new Map<number, PromiseWithResolvers<PdfJobResult>>();
  let open: { window: AppWindow; listening: PromiseWithResolvers<void> } | undefined;
  let idle: NodeJS.Timeout | undefined;
  let jobs = 0;

  function close(): void {
    const window = open?.window;
    // Cleared before the window is destroyed, so that its `closed` event finds no match in `lost`
    // and does not close a second time.
    open = undefined;
    if (window && !window.isDestroyed()) window.destroy();
    for (const { reject } of waiting.values()) reject(new Error(tx('PDF 窗口关了')));
    waiting.clear();
  }

  function closeWhenIdle(): void {
    clearTimeout(idle);
    idle = setTimeout(() => (waiting.size > 0 ? closeWhenIdle() : close()), IDLE).unref();
  }

  function ensureWindow() {
    closeWhenIdle();
    if (open) return open;
    const role: WindowRole = 'service';
    const window = openWindow({ address: '/index.html#semantic-pdf', role, background: true });
    const lost = () => open?.window === window && close();
    window.on('closed', lost);
    window.on('crashed', lost);
    open = { window, listening: Promise.withResolvers() };
    return open;
  }

  async function run(job: PdfJob): Promise<PdfJobResult> {
    const { window, listening } = ensureWindow();
    const [id, outcome] = [++jobs, Promise.withResolvers<PdfJobResult>()];
    waiting.set(id, outcome);
    // Jobs asked for while the page loads are held by this promise. Once it has resolved, later
    // ones go out in the same way without a wait.
    void listening.promise.then(() => sendTo(window, 'sempdf:job', id, job));
    const timer = setTimeout(() => {
      outcome.reject(new Error(tx('PDF 处理超时')));
      waiting.delete(id);
      // The page may hang, and would hold up every later job.
      if (waiting.size === 0) close();
    }, PATIENCE);
    try {
      return await outcome.promise;
    } finally {
      clearTimeout(timer);
      waiting.delete(id);
    }
  }

  function answered({ page }: Sender, id: number, result: PdfJobResult): void {
    // A late answer from a window that has been replaced must not settle anything in the present
    // one.
    if (page !== open?.window.id) return;
    if (id === LISTENING) open.listening.resolve();
    else waiting.get(id)?.resolve(result);
  }

  return { run, answered, close };
}
