/*
 * Drives createSignIn with a fake login, browser and window, and checks what the window is sent
 * and in which order.
 */
import type { AuthInteraction } from '@earendil-works/pi-ai';
import { expect, it } from 'vitest';
import { createSignIn } from './sign-in.ts';

/**
 * Begins a sign-in at once and hands out its promise as ended. The code runs without a pause up to
 * the first prompt, so a test can answer question 1 straight away.
 */
function start(login: (interaction: AuthInteraction) => Promise<unknown>) {
  const sent: unknown[][] = [];
  const opened: string[] = [];
  const signIn = createSignIn({
    login: async (_, interaction) => void (await login(interaction)),
    openInBrowser: async (address) => void opened.push(address),
  });
  const window = { isDestroyed: () => false, send: (...message: unknown[]) => void sent.push(message) };
  return { signIn, sent, opened, window, ended: signIn.start(window, 'vendor') };
}

const prompt = { type: 'text', message: 'Code?' } as const;
const done = ['ai:login-event', { type: 'done' }];

it('opens the addresses that it may, and relays the answer', async () => {
  let answer: string | undefined;
  const { signIn, sent, opened, ended } = start(async (interaction) => {
    interaction.notify({ type: 'auth_url', url: 'https://a.test' });
    for (const verificationUri of ['http://b.test', 'https://c.test']) {
      interaction.notify({ type: 'device_code', userCode: '1', verificationUri });
    }
    answer = await interaction.prompt({ ...prompt, signal: new AbortController().signal });
  });
  // No question has the id 7, so this must change nothing.
  signIn.answer(7, 'for nobody');
  signIn.answer(1, '42');
  await ended;
  expect([answer, opened]).toEqual(['42', ['https://a.test', 'https://c.test']]);
  // The first three messages are the login events, one for each notify, including the http address
  // that wasn't opened. The prompt arrives without its signal.
  expect(sent.slice(3)).toEqual([['ai:prompt', 1, prompt], done]);
});

it('ends when the question is declined', async () => {
  const { signIn, ended } = start((interaction) => interaction.prompt(prompt));
  signIn.answer(1, null);
  await expect(ended).rejects.toThrow('已取消');
});

it('is ended by the next one, which can be cancelled in turn', async () => {
  const { signIn, sent, window, ended } = start((interaction) => interaction.prompt(prompt));
  const next = signIn.start(window, 'other');
  await expect(ended).rejects.toThrow('aborted');
  // By now the first sign-in has finished its cleanup, which must not have cleared the second
  // one's controller, or this would cancel nothing.
  signIn.cancel();
  await expect(next).rejects.toThrow('aborted');
  expect(sent.slice(1)).toEqual([
    ['ai:prompt-cancel', 1],
    ['ai:prompt', 2, prompt],
    done,
    ['ai:prompt-cancel', 2],
    done,
  ]);
});
