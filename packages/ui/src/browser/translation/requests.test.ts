import type { PageMessage } from '@lumivane/core/channels';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { ALLOWANCE, type AskingPage, createPageRequests } from './requests.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const item = (text = 'word') => ({ id: '1', text });

function start(state: Partial<AskingPage>) {
  let input = Promise.withResolvers<void>();
  const request = createPageRequests(() => input.promise);
  const began = Date.now();
  const filled: { at: number; texts: (string | null)[] }[] = [];
  const page: AskingPage = {
    ...{ url: 'https://site.test/', on: false, hover: false, sub: false, ...state },
    translate: async (items) => items.map(({ id, text }) => ({ id, text: `译${text}` })),
    fill: (results) => filled.push({ at: Date.now() - began, texts: results.map(({ text }) => text) }),
  };
  async function ask(...messages: PageMessage[]) {
    // Not awaited, so the messages arrive at the same moment and compete for slots. A message's
    // own items replace the default one.
    for (const message of messages) void request(page, { items: [item()], ...message });
    await vi.runAllTimersAsync();
    return filled;
  }
  function userActs(): void {
    const { resolve } = input;
    // Replaced before the old promise resolves, so the next wait for input gets a fresh promise
    // and not one already settled.
    input = Promise.withResolvers();
    resolve();
  }
  return { ask, userActs };
}

// The last column holds the times of the answers. With [0, 250] the first hover goes at once and
// the second waits out the gap; an empty list means that both were refused.
it.each<[Partial<AskingPage>, PageMessage, number[]]>([
  [{ on: true }, {}, [0, 0]],
  [{ hover: true, sub: true }, {}, []],
  [{ sub: true }, { hover: true }, []],
  [{ hover: true }, { hover: true }, [0, 250]],
  [{ sub: true }, { sub: true }, [0, 1000]],
  [{ sub: true, url: 'about:blank' }, { sub: true }, []],
  [{ sub: true, url: 'https://www.youtube.com/' }, { sub: true }, [0, 0]],
  [{ sub: true, url: 'https://notyoutube.com/' }, { sub: true }, [0, 1000]],
  [{ on: true }, { items: [null, { id: 1, text: 'a' }, item('a'.repeat(8001)), { ...item(), plain: 1 }] }, []],
])('in %j answers two of %j at %j', async (state, message, times) => {
  expect((await start(state).ask(message, message)).map(({ at }) => at)).toEqual(times);
});

it('takes twenty items, and spaces their translations', async () => {
  const [answer] = await start({ on: true }).ask({ items: Array(25).fill(item()) });
  expect(answer?.texts).toEqual(Array(20).fill('译 word'));
});

// A half is 10 texts of 5,000 characters, so two use up the 100,000. Input resets the count, two
// more pass, and the fifth waits again.
it('lets a page that keeps asking wait for the user', async () => {
  const { ask, userActs } = start({ on: true });
  const half = { items: Array(10).fill(item('a'.repeat(ALLOWANCE / 20))) };
  expect(await ask(half, half, half, half, half)).toHaveLength(2);
  userActs();
  expect(await ask()).toHaveLength(4);
});
