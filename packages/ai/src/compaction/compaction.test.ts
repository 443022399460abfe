/*
 * Runs the compaction code on small made-up histories, first the pure helpers one at a time, then
 * the whole hook that runs before a request. The helpers below build messages and size them at
 * about four characters a token, so that a history lands just above or below a threshold. In the
 * second half a fake summarizer records the prompts it gets and returns scripted answers. Tests
 * then look at both the prompts and the messages that come back, where the same array means that
 * nothing was rewritten.
 */
import type { PrepareRequestContext } from '@earendil-works/pi-agent-core';
import { describe, expect, it } from 'vitest';
import { type AssistantMessage, type Message, summarizedTurns, textOf, withMarks } from '../messages/index.ts';
import { compactDetail, compactionHook, compactRequests, estimateContext, type SummaryRequest } from './index.ts';
import { pruneHistory } from './prune.ts';
import { foldScreenResults } from './screen-results.ts';
import { resumePoint, touchedFiles } from './summary.ts';

/**
 * The timestamp of 5 matters: a provider count is dropped when its message is no newer than the
 * last rewrite, so a mark of `pruned: 5` is just enough to outdate these.
 */
const message = (role: string, content: unknown, rest?: object) =>
  ({ role, content, timestamp: 5, ...rest }) as Message;
const text = (words: string) => [{ type: 'text', text: words }];
const user = (words: string) => message('user', text(words));
const reply = (words: string, rest?: object) => message('assistant', text(words), { stopReason: 'stop', ...rest });
const call = (name: string, path: string) =>
  message('assistant', [{ type: 'toolCall', id: path, name, arguments: { path } }], { stopReason: 'toolUse' });
const result = (words: string, toolName = 'read_file') => message('toolResult', text(words), { toolName });
const tokens = (count: number) => 'word'.repeat(count);
/**
 * About 79 tokens, above the 40 below which a summary of a long talk is refused. It has no line
 * break, which the patterns on prompts further down rely on.
 */
const GIST = `GIST of it all: ${'word '.repeat(60)}`.trim();

it('trusts the count of the provider only until the history is rewritten', () => {
  const counted = reply('', { usage: { input: 900, output: 50, cacheRead: 50, cacheWrite: 0 } });
  // 900 + 50 + 50 is the provider's count for all up to the reply; the 14 are a guess for the
  // message after it, 10 for its words and 4 for the message itself.
  expect(estimateContext([user(''), counted, user(tokens(10))])).toBe(1014);
  // Now the count is outdated and all three messages are guessed: 4 + 4 + 14.
  expect(estimateContext([withMarks(user(''), { pruned: 5 }), counted, user(tokens(10))])).toBe(22);
  expect(compactDetail(123_456, 9876)).toBe('约 123k → 9876 token');
});

describe('pruning', () => {
  const limits = { tail: 500, minSaving: 100 };

  it('cuts long results outside the tail, once', () => {
    // From the end, the third result takes about 404 tokens of the tail of 500 and the second no
    // longer fits. So the first two may be cut, but 1500 characters is still within the limit for
    // a long result.
    const history = [result('a'.repeat(1500)), result('b'.repeat(1501)), result('c'.repeat(1600))];
    const pruned = pruneHistory(history, 9, limits) ?? [];
    expect(pruned.map((each, i) => each === history[i])).toEqual([true, false, true]);
    expect(textOf(pruned[1])).toMatch(/1501[^b]*began:\]\nb{300}$/);
    expect(pruneHistory(pruned, 10, limits)).toBeNull();
    // Cutting the second result saves about 375 - 120 = 255 tokens, enough for a minimum of 100
    // but not for 300.
    expect(pruneHistory(history, 9, { ...limits, minSaving: 300 })).toBeNull();
  });

  it('keeps the newest images, wherever the others stand', () => {
    const images = (...names: string[]) =>
      message(
        'user',
        names.map((data) => ({ type: 'image', data })),
      );
    // The tail covers the whole history here, yet image 1 goes: the tail protects tool output
    // only, while images are counted from the newest, three of them staying.
    const pruned = pruneHistory([images('1', '2'), images('3', '4')], 9, { ...limits, tail: 1e6 });
    expect(pruned).toMatchObject([{ content: [{ type: 'text' }, { data: '2' }] }, images('3', '4')]);
  });

  it('folds old screens in whole steps, down to their first line and tips', () => {
    const screens = Array.from({ length: 7 }, (_, i) =>
      result(`App ${i}\nbutton\n\n# About "App" (tips)\n- wait`, 'phone_observe'),
    );
    // Six screens are three more than stay whole, short of a step of four. The seventh completes
    // the step, and the oldest four are folded at once.
    expect(foldScreenResults(screens.slice(1))).toBeNull();
    const folded = foldScreenResults(screens) ?? [];
    expect(folded.filter((screen) => textOf(screen).includes('button'))).toEqual(screens.slice(4));
    expect(textOf(folded[0])).toMatch(/^App 0\n.*\n# About "App" \(tips\)\n- wait$/);
    // Folded screens still count among the seven, so the same four are picked again; each comes
    // back unchanged, hence null.
    expect(foldScreenResults(folded)).toBeNull();
  });
});

it.each([
  ['after an answer', [reply('a'), user('b')], 2],
  ['not at what came in while tools ran', [reply('a'), user('b'), call('x', 'y'), result(''), user('c')], 2],
  ['not after a redirected reply', [call('x', 'y'), withMarks(reply('a'), { interrupted: true }), user('b')], -1],
  ['not at a reminder', [reply(''), withMarks(user('b'), { nudge: 'empty' })], -1],
])('resumes %s', (_, later, index) => {
  // The index counts from the leading `first`, so 2 is the message `b`; -1 means that no place
  // qualifies.
  expect(resumePoint([user('first'), ...later])).toBe(index);
});

it('lists a file that was read and then changed only as changed', () => {
  const calls = [call('read_file', 'b'), call('edit_file', 'a'), call('grep', 'c')];
  // The second argument holds files known from before. There `a` was only read, and its edit now
  // moves it over; `c` appears in neither list, as a grep does not count.
  expect(touchedFiles(calls, { read: ['a'], modified: [] })).toEqual({ read: ['b'], modified: ['a'] });
});

describe('before a request', () => {
  // Each call makes a hook with its own memory of failed attempts. Calling `next` repeatedly on
  // one conversation is what lets a test see that memory at work.
  function conversation(answer = (_: SummaryRequest) => reply(GIST)) {
    const prompts: string[] = [];
    const hook = compactionHook({
      sid: 's',
      enabled: () => true,
      todos: () => [{ content: 'ship it', status: 'pending' }],
      async summarize(request) {
        prompts.push(request.prompt);
        return answer(request) as AssistantMessage;
      },
      commit() {},
      card() {},
      log() {},
    });
    async function next(messages: Message[]): Promise<Message[]> {
      // With a window of 10,000, compaction is due at 8000 tokens, pruning suffices below 6000,
      // and about 2000 of the newest stay beside a summary.
      const update = await hook({ context: { messages }, model: { contextWindow: 10_000 } } as PrepareRequestContext);
      return update?.context?.messages ?? messages;
    }
    return { prompts, next };
  }
  // Nine pairs of about 959 tokens make some 8630, just past the 8000 at which compaction is due.
  // The last two pairs and a short question fit into the 2000 that stay, so a cut falls before q7.
  const longTalk = Array.from({ length: 9 }, (_, i) => [user(`q${i}`), reply(tokens(950))]).flat();

  it.each([
    ['short', 600, 5],
    ['long', 60, 600],
  ])(
    'sums up every question of the user that does not stay, also when they are many and %s',
    async (_, count, length) => {
      const { prompts, next } = conversation();
      const ask = (at: number) => `question ${at}: ${'why '.repeat(length)}#${at}`;
      const talk = Array.from({ length: count }, (_, at) => [
        user(ask(at)),
        call('read_file', `f${at}`),
        result(tokens(400)),
        reply(tokens(300)),
      ]).flat();
      const after = await next([...talk, user('and now?')]);
      const told = [...prompts, ...after.map((each) => textOf(each))].join('\n');
      expect(
        Array.from({ length: count }, (_, at) => at).filter((at) => !told.includes(`question ${at}: why`)),
      ).toEqual([]);
      expect(prompts.every((prompt) => prompt.length / 4 < 7500)).toBe(true);
      expect(prompts.slice(1).every((prompt) => prompt.startsWith('<previous-summary>\nGIST'))).toBe(true);
    },
  );

  it('does not take a few words for the summary of a long talk', async () => {
    const answers = ['All fine so far.', GIST];
    const { prompts, next } = conversation(() => reply(answers.shift() ?? 'Done.'));
    expect(textOf((await next([...longTalk, user('q9')]))[0])).toContain('GIST');
    expect(prompts).toHaveLength(2);
    const history = [...longTalk, user('q9')];
    // The script has run out, so the answer is `Done.` three times, each too short. The third
    // failure ends the attempt, and with no tool output to prune the history comes back as it was.
    expect(await next(history)).toBe(history);
  });

  it('has a summary written anew that was cut, once', async () => {
    const cut = reply(`CUT ${GIST}`, { stopReason: 'length' });
    const answers = [cut, reply(GIST), cut, cut];
    const { prompts, next } = conversation(() => answers.shift() ?? reply('Done.'));
    expect(textOf((await next([...longTalk, user('q9')]))[0])).not.toContain('CUT');
    // The summary may take 15% of the window, 1500 tokens, and the retry asks for a third of that
    // in words.
    expect(prompts[1]).toMatch(/cut off[^\n]*at most 500 words/);
    // The second cut answer in a row is accepted, since a summary without its end is better than
    // none.
    expect(textOf((await next([...longTalk, user('q9')]))[0])).toContain('CUT');
    expect(answers).toEqual([]);
  });

  it('asks no model when pruning is enough', async () => {
    const { prompts, next } = conversation();
    const after = await next([user('q'), call('read_file', 'a'), result(tokens(8000)), reply('a'), user('q2')]);
    expect([prompts, after.length, estimateContext(after) < 500]).toEqual([[], 5, true]);
  });

  it('keeps recent turns and late tools, and builds on its last summary', async () => {
    const { prompts, next } = conversation();
    const system = (content: string, name: string) => message('system', content, { toolsAdded: [{ name }] });
    const once = await next([system('Be good.', 'early'), ...longTalk, system('', 'late'), user('q9')]);
    expect(once[0]).toMatchObject({ content: 'Be good.', toolsAdded: [{ name: 'early' }, { name: 'late' }] });
    expect(once.map(({ role }) => role).join(' ')).toBe('system user assistant user assistant user');
    expect(textOf(once[1])).toMatch(/GIST[\s\S]*ship it[\s\S]*\nq7$/);

    // A request of this kind compacts a history far below the limit, and is used up by the next
    // call of the hook.
    compactRequests.set('s', { focus: 'the tests' });
    const twice = await next(once);
    expect(prompts[1]).toMatch(
      /^<previous-summary>\nGIST[^\n]*\n[\s\S]*attention to: the tests\n\n<conversation>\n\[User\]: q7\n/,
    );
    // Seven turns were summed up at first; q7 and q8 join them, and q9 alone stays behind the
    // system message.
    expect([twice.length, summarizedTurns(once), summarizedTurns(twice)]).toEqual([2, 7, 9]);
  });

  it('cuts one long turn between a result and a call, and repeats the task', async () => {
    // Results of 1200 characters are too short to be pruned, so only a summary can help. With a
    // single question in the history, the cut has to fall inside its turn, before a call so that
    // its result keeps it company.
    const steps = Array.from({ length: 30 }, (_, i) => [call('read_file', `f${i}`), result(tokens(300))]).flat();
    const after = await conversation().next([user('the task'), ...steps]);
    expect(after.slice(0, 3).map(({ role }) => role)).toEqual(['user', 'assistant', 'toolResult']);
    expect(textOf(after[0])).toMatch(/<read-files>\nf0\n[\s\S]*<latest-user-message>\nthe task\n/);
    expect(after.at(-1)).toBe(steps.at(-1));
  });

  it('shortens a summary request that overflows itself', async () => {
    const overflow = reply('', { stopReason: 'error', errorMessage: 'context length exceeded' });
    // An overflow halves the stretch of conversation per request, until the prompt fits.
    const { next } = conversation(({ prompt }) => (prompt.length > 10_000 ? overflow : reply(GIST)));
    expect(textOf((await next([...longTalk, user('q9')]))[0])).toContain('GIST');
  });

  it('does not try a failing summary again at every request', async () => {
    const { prompts, next } = conversation(() => reply(' '));
    const history = [...longTalk, user('q9')];
    // A blank answer that is no overflow fails at once. The second call finds the history no
    // larger than where it got stuck, and waits for another 500 tokens of growth before it asks
    // again.
    expect(await next(await next(history))).toBe(history);
    expect(prompts).toHaveLength(1);
  });
});
