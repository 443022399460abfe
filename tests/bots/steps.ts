/*
 * Calls the application's bot methods from inside its page and waits for what comes of them; the
 * result types are the caller's word, and nothing checks them at run time.
 */
import type { Page } from 'playwright-core';

type Bots = { rpc(method: string, params?: unknown): Promise<never> };

export const rpc = <Result>(page: Page, method: string, params?: unknown): Promise<Result> =>
  page.evaluate(
    ([name, given]) =>
      (window as unknown as { kq: { bots: Bots } }).kq.bots.rpc(name as string, given) as Promise<Result>,
    [method, params] as const,
  );

export interface Line {
  t: string;
  text?: string;
  status?: string;
  runId?: string;
  zarize?: string;
  card?: { id: string; kind: string; detail?: string };
}

export const linesOf = async (page: Page, chatId: string) =>
  (await rpc<{ events: Line[] }>(page, 'chats.tail', { chatId, limit: 100 })).events;

/**
 * Only `undefined` means "not yet": `null`, `false` and 0 are returned as found. The time is
 * checked after each look, so a look that hangs isn't cut short.
 */
export async function until<Value>(look: () => Promise<Value | undefined>, what = 'It'): Promise<Value> {
  for (const end = Date.now() + 60_000; ; ) {
    const found = await look();
    if (found !== undefined) return found;
    if (Date.now() > end) throw new Error(`${what} did not come`);
    await new Promise((done) => setTimeout(done, 100));
  }
}
