import { AsyncLocalStorage } from 'node:async_hooks';

const calls = new AsyncLocalStorage<string>();

/** Runs a tool call whose cards, also those of the helpers that it sends, are to name it. */
export const duringCall = <Result>(id: string, run: () => Result): Result => calls.run(id, run);

export const callAtWork = (): string | undefined => calls.getStore();
