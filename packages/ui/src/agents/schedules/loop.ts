/*
 * Starts or stops the loop of a chat; a command that is refused throws before the chat is changed.
 */
import { tx } from '@lumivane/core/i18n';
import { sessionOf, setChatOptions } from '../chat/index.ts';
import { folderOf } from '../zarize/index.ts';
import { LOOP_LIFE_MS, parseLoop } from './loop-syntax.ts';
import { cancelTimer } from './panel-source.ts';
import { setChatTimer, tickChatTimers } from './timers.ts';

const MAX_TITLE_LENGTH = 40;

/** `/loop 10m …` repeats at that period, `/loop …` at the model's own pace. The first round is due at once. */
export async function runLoopCommand(key: string, text: string): Promise<void> {
  const asked = parseLoop(text);
  if (asked === 'stop') {
    if (!sessionOf(key).loop) throw new Error(tx('这段对话没有在循环'));
    return cancelTimer(key);
  }
  const { prompt, every } = asked;
  // Without a period this mode is required, and a session that has none set counts as `full`.
  if (!every && (sessionOf(key).vibeMode ?? 'full') !== 'full')
    throw new Error(tx('请写上间隔，例如 /loop 10m 要做的事'));
  await folderOf(key, prompt);
  if (!sessionOf(key).title) await setChatOptions(key, { title: [...prompt].slice(0, MAX_TITLE_LENGTH).join('') });
  // Read after the waits above, so the loop's lifetime starts with its first round. That round is
  // due through `next` or, without a period, through `wake`.
  const now = Date.now();
  setChatTimer(key, {
    loop: { prompt, ...(every && { every, next: now }), until: now + LOOP_LIFE_MS, runs: 0 },
    wake: every ? undefined : { at: now, prompt },
  });
  tickChatTimers();
}
