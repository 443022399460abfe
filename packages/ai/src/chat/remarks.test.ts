/*
 * Checks that a stopped answer's remarks, joined while one language is set, can be read in either,
 * and that a note without a source is shown as it stands.
 */
import { setLang, tx } from '@lumivane/core/i18n';
import { afterEach, expect, it } from 'vitest';
import { withFinalAnswer } from './events/turn-end.ts';
import { remark, remarksOf } from './index.ts';
import type { ChatMessage, ChatSession } from './types.ts';

// The run leaves the language it set last, which later tests would otherwise inherit.
afterEach(() => setLang('zh'));

it.each(['zh', 'en'] as const)('says in each device’s language how a turn ended on one that speaks %s', (language) => {
  setLang(language);
  const messages: ChatMessage[] = [{ role: 'assistant', text: 'Half', tools: [] }];
  const [answer] = withFinalAnswer({ messages } as ChatSession, true);
  const stopped = { ...answer, ...remark(tx('已自动应用 {applied} 项改动（⌘Z 可撤销）', { applied: 2 }), answer) };
  // `\D*2` lets the English wording vary, but the first digit must be the 2.
  const said = { zh: /^已停止 · 已自动应用 2 项改动/, en: /^Stopped · \D*2/ };
  expect(stopped.note).toMatch(said[language]);
  for (const other of ['zh', 'en'] as const) {
    setLang(other);
    expect(remarksOf(stopped)).toMatch(said[other]);
  }
  expect(remarksOf({ note: 'Words of a shell' })).toBe('Words of a shell');
});
