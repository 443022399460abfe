import type { Events, Requests } from '@lumivane/core/channels';
import {
  type AppWindow,
  allWindows,
  handle as handleUntyped,
  type RequestHandler,
  type Sender,
} from '@lumivane/runtime';

type Answer<C extends keyof Requests> = ReturnType<Requests[C]>;

/** Pages show an error's message, and take only the plainest name away from before it. */
const plain = (error: unknown) =>
  error instanceof Error && error.name !== 'Error' ? new Error(error.message, { cause: error }) : error;

type Surrounding = <Result>(sender: Sender, channel: string, args: unknown[], answer: () => Result) => Result;
let surround: Surrounding = (_sender, _channel, _args, answer) => answer();

/** Says in what surroundings requests are answered. */
export function answerWithin(surrounding: Surrounding): void {
  surround = surrounding;
}

/** Answers one request of the pages. Its arguments come from outside: they have these types only if all is well. */
export function handle<C extends keyof Requests>(
  channel: C,
  handler: (sender: Sender, ...args: Parameters<Requests[C]>) => Answer<C> | Promise<Answer<C>>,
): void {
  const answer: RequestHandler = async (sender, ...args) => {
    try {
      return await surround(sender, channel, args, () => handler(sender, ...(args as Parameters<Requests[C]>)));
    } catch (error) {
      throw plain(error);
    }
  };
  handleUntyped(channel, answer);
}

export function sendTo<E extends keyof Events>(
  window: Pick<AppWindow, 'send' | 'isDestroyed'>,
  channel: E,
  ...args: Events[E]
): void {
  if (!window.isDestroyed()) window.send(channel, ...args);
}

/** To every window, phones' included. */
export function broadcast<E extends keyof Events>(channel: E, ...args: Events[E]): void {
  for (const window of allWindows()) sendTo(window, channel, ...args);
}

/** To every window but the one that speaks. */
export function tellOthers<E extends keyof Events>({ page }: Sender, channel: E, ...args: Events[E]): void {
  for (const window of allWindows()) if (window.id !== page) sendTo(window, channel, ...args);
}
