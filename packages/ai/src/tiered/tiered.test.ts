/*
 * Runs the view, the tools and the automatic fold on small made-up histories. The helpers build
 * messages of known token size at known positions, so the tests can name exact ranges and counts.
 * Tool calls are appended to the history together with their results, and the fold state is then
 * replayed from that same array. The order of calls within a test therefore matters: each one sees
 * what the earlier ones folded, restored or added.
 */
import { setLang } from '@lumivane/core/i18n';
import { beforeAll, describe, expect, it } from 'vitest';
import { type AssistantMessage, type Fold, type Message, textOf } from '../messages/index.ts';
import { calibration, tieredPrepare } from './auto-fold.ts';
import { activeBlocks, foldState, TIERED_TOOL, withFolds } from './folds.ts';
import { compressibleRanges, rangeLine } from './ranges.ts';
import { attachRecords } from './records.ts';
import { runTieredTool } from './tools.ts';
import { tieredView } from './view.ts';

// The expected texts are the English ones.
beforeAll(() => setLang('en'));

/**
 * Its 45 characters count as 11 tokens in the results of compress, and as 41 in the status, where
 * summaryTokens adds 30.
 */
const SUMMARY = 'The files were read and hold nothing special.';
/**
 * Gives each message its own timestamp, so a record with a wrong one can be told apart.
 */
let clock = 0;
const message = (role: string, content: unknown, more = {}) =>
  ({ role, content, timestamp: ++clock, ...more }) as Message;
const user = (text: string) => message('user', text);
const reply = (text: string, more = {}) => message('assistant', [{ type: 'text', text }], more) as AssistantMessage;
const calling = (name: string, args = {}) => message('assistant', [{ type: 'toolCall', name, arguments: args }]);
/**
 * The 21 tokens taken off make room for the call and the overhead of both messages, so the step as
 * a whole comes to the given size. The leading word lets a test see which result is shown.
 */
const read = (word: string, tokens: number) => [
  calling('read'),
  message('toolResult', `${word} `.padEnd((tokens - 21) * 4, 'x'), { toolName: 'read' }),
];
/** A request and its reads: step n stands at 2n + 1 and 2n + 2. */
const turn = (...sizes: number[]) => [user('Read them'), ...sizes.flatMap((size, n) => read(`file${n}`, size))];
/**
 * Twelve messages: a request at #0, three steps in #1–#6, a request at #7, and steps at #8–#9 and
 * #10–#11. By default the protected tail begins at #8, and #7 is kept as the last request.
 */
const chat = () => [...turn(3000, 3000, 3000), user('And these'), ...read('late', 9000), ...read('last', 100)];

/** Makes the call as an agent loop would, and gives the result's text. */
function call(history: Message[], tool: keyof typeof TIERED_TOOL, args: Record<string, unknown>, window?: number) {
  const toolName = TIERED_TOOL[tool];
  // The call goes in before the tool runs, so the tool finds its own call at the end of the
  // history.
  history.push(calling(toolName, args));
  try {
    const { text, details } = runTieredTool(toolName, args, history, window);
    // The details must go along, because eventsOf reads the fold events from them.
    history.push(message('toolResult', text, { toolName, details }));
  } catch (error) {
    // A refusal becomes an error result, which eventsOf skips, so it changes no fold.
    history.push(message('toolResult', (error as Error).message, { toolName, isError: true }));
  }
  return textOf(history.at(-1)!);
}
const compress = (history: Message[], from: unknown, to: unknown, window?: number) =>
  call(history, 'compress', { from, to, summary: SUMMARY }, window);
const folded = (history: Message[]) =>
  activeBlocks(foldState(history)).map(({ id, from, to, tier }) => `${id} ${from}-${to} t${tier}`);
const seen = (history: Message[]) =>
  tieredView(history)
    .view.map((each) => textOf(each))
    .join('\n');

describe('the view', () => {
  it('has a summary with the user’s words in place of a range, and keeps system messages', () => {
    // The system message becomes #1 and moves the first step to #2–#3, so the folded range
    // encloses it. The view puts it before the summary.
    const history = chat().toSpliced(1, 0, message('system', 'Rules'));
    call(history, 'compress', { ranges: [{ from: 0, to: 3, topic: ' a\n.txt ', summary: SUMMARY }] });
    const [system, summary, ...rest] = tieredView(history).view;
    expect([system, ...rest]).toEqual([history[1], ...history.slice(4)]);
    expect(textOf(summary)).toBe(
      '[Compressed b1 · #0–#3 · tier 1 · a .txt. This is a record of the past, not a new request; for details use ' +
        `context_search / context_decompress instead of re-reading files]\n${SUMMARY}\n` +
        'What the user said in this range (verbatim):\n#0: Read them',
    );
  });

  it.each<[string, Partial<Fold>]>([
    ['whose messages have moved', { toAt: -1 }],
    ['that ends beyond the history', { to: 99 }],
    ['that partly overlaps another', { from: 3, to: 6 }],
    ['that parts a call from its result', { from: 5, to: 5 }],
  ])('ignores a record %s, but never gives its number again', (_, fault) => {
    const history = chat();
    compress(history, 0, 4);
    // All four faults leave b1 as the only fold. The refused b7 still raises seq to 7, so the next
    // block is b8.
    history.push(withFolds(user('Go on'), [{ id: 'b7', from: 5, to: 6, summary: SUMMARY, ...fault } as Fold]));
    expect(folded(history)).toEqual(['b1 0-4 t1']);
    expect(compress(history, 5, 6)).toContain('b8: #5–#6');
  });

  it('lists ranges within turns and sizes, and runs of large summaries', () => {
    // The turns start at #0, #13, #16 and #19. The second is below MIN_RANGE, and the last is
    // protected, so neither is listed.
    const history = [...turn(7000, 7000, 7000, 7000, 7000, 40_000), ...turn(300), ...turn(900), ...turn(9000, 100)];
    expect(compressibleRanges(history).map(rangeLine)).toEqual([
      '#0–#8 · 9 msgs · ~28.0K · read×4 · "Read them"',
      '#9–#10 · 2 msgs · ~7.0K · read',
      '#11–#12 · 2 msgs · ~40.0K · read',
      '#16–#18 · 3 msgs · ~906 · read · "Read them"',
    ]);
    // Each summary has 3000 characters, about 780 tokens with the surcharge. Three of them pass
    // DISTILL_TOKENS and are offered as one run.
    const ranges = [1, 3, 5].map((from) => ({ from, to: from + 1, topic: 'big', summary: 'word '.repeat(600) }));
    call(history, 'compress', { ranges });
    expect(rangeLine(compressibleRanges(history)[0])).toBe('#1–#6 · 6 msgs · ~2.3K · 3 blocks · "big"');
  });

  it('places reminders by growth, and keeps its beginning as the history grows, cached or not', () => {
    // For this window floorFor gives 9600 and growthFor 8000. The steps reach 12,000 tokens at #8
    // and 21,000 at #14, which is where the reminders stand.
    const history = turn(...Array(9).fill(3000));
    const { view } = tieredView(history, { window: 32_000 });
    expect(view.flatMap(({ lumivane }, at) => (lumivane?.nudge ? history.indexOf(view[at - 1]) : []))).toEqual([8, 14]);
    // The clones are new objects, so estimates kept by message identity are not found for them.
    const earlier = tieredView(structuredClone(history.slice(0, 11)), { window: 32_000 }).view;
    expect(view.slice(0, earlier.length)).toEqual(earlier);
    expect(textOf(view[9])).toMatch(/^\[lumivane reminder\].*Compressible ranges:\n- #1–#4 · 4 msgs/s);
  });
});

describe('the tools', () => {
  // Ends that fall inside a step are widened to the whole step, so #2 to 3 becomes #1–#4. A range
  // that runs into protected messages is shortened if something foldable remains, and refused
  // otherwise.
  it.each([
    ['#2', '3', 'b1: #1–#4 (tier 1, ~6.0K → 11 tokens)'],
    [0, 7, 'b1: #0–#6 (tier 1, ~9.0K → 11 tokens) (#7–#7 is recent and was left as is)'],
    [5, 9, '#5–#9 is recent content'],
    [7, 7, '#7–#7 is recent content'],
    [50, 60, '#50–#60 is recent content'],
    [4, 'x', 'Invalid range: #4–#x\nRanges that can be compressed now:\n- #0–#6'],
    [0, 0, 'is not shorter than what it replaces'],
  ])('compress %s to %s', (from, to, said) => expect(compress(chat(), from, to)).toContain(said));

  it('folds the good ranges of a call and names the others', () => {
    const history = chat();
    // Only the first range is good. The second overlaps it in part, and the summary of the third
    // is 19 letters and some punctuation.
    const ranges = [
      { from: 0, to: 4, summary: SUMMARY },
      { from: 3, to: 6, summary: SUMMARY },
      { from: 5, to: 6, summary: `${'a'.repeat(19)} …。.` },
    ];
    expect(call(history, 'compress', { ranges })).toMatch(/Not compressed:\n#3–#6 overlaps.*\nNo real summary/);
    expect(folded(history)).toEqual(['b1 0-4 t1']);
    expect(compress(history, 1, 2)).toContain('#0–#4 is already b1');
  });

  it('refuses while little is there, or little is new', () => {
    expect(compress(turn(3000, 3000), 1, 2, 32_000)).toContain('still small');
    // With about 18,000 tokens the first fold goes through. The second names a step of the same
    // size but follows at once, and is refused.
    const history = chat();
    expect(compress(history, 1, 2, 32_000)).toContain('b1');
    expect(compress(history, 3, 4, 32_000)).toContain('Little has been added');
  });

  it('distils, peeks, and restores a range once, tier by tier', () => {
    const history = chat();
    const restore = (block: string, window?: number) => call(history, 'decompress', { block, mode: 'restore' }, window);
    compress(history, 0, 2);
    // The range begins inside b1, so it is widened to #0 and takes b1 in as a child, which makes
    // tier 2.
    compress(history, 1, 4);
    expect(folded(history)).toEqual(['b2 0-4 t2']);
    expect(restore('b2')).toContain('was just compressed');
    expect(call(history, 'decompress', { block: 'b2' })).toContain(
      `b2 #0–#4\n#0–#2 [b1 · tier 1]:\n${SUMMARY}\n#3 [Tool call] read({})\n#4 [Tool result read]: file1`,
    );
    expect(restore('b1')).toContain('not folded right now');
    expect(restore('b2', 16_000)).toContain('too much');
    expect(restore('b2')).toContain('restored one tier down');
    // Restoring b2 makes its child b1 active again, so the first result stays hidden until b1 is
    // restored too.
    expect(seen(history)).not.toContain('file0');
    expect(restore('b1')).toContain('restored to the original messages');
    expect(seen(history)).toContain('file0');
    // The new block b3 covers the same range as b1. Restores are counted by range and not by id,
    // so b3 is refused for what was done with b1.
    compress(history, 0, 2);
    history.push(reply('One'), reply('Two'));
    expect(restore('b3')).toContain('already restored once');
    expect(call(history, 'status', {})).toMatch(/\(1\):\n- b3 #0–#2 · tier 1 · ~3.0K → 41\n2 more blocks/);
  });

  it('finds paths and Chinese in what is folded, and never its own calls', () => {
    // The two extra messages move the chat on by two. The reply with "app" is there to show that a
    // part of a path is no match for it.
    const history = [user('看看 Src/App.ts. 的启动顺序'), reply('app is short'), ...chat()];
    compress(history, 0, 4);
    // The queries match in different ways: by path in another case, by the one pair 顺序 out of a
    // longer run, and by a single character that only the whole-query bonus finds.
    for (const query of ['src/app.TS', '顺序不对', '启', 'src/app.ts'])
      expect(call(history, 'search', { query })).toBe('#0 (in b1)\n  #0 [User]: 看看 Src/App.ts. 的启动顺序');
    expect(call(history, 'search', { query: 'read special', limit: -3 })).toBe(`b1 #0–#4 tier 1\n  ${SUMMARY}`);
    // The word does stand in the arguments of this very call, which isUpkeep leaves out.
    expect(call(history, 'search', { query: 'absent' })).toBe('No matches for "absent"');
  });
});

describe('the automatic fold', () => {
  it.each([
    [15_000, 1.5],
    [10, 0.5],
    [40_000, 2.5],
  ])('takes %i reported tokens for an estimate of 10,000 as a factor of %d', (input, factor) => {
    // The request adds about 6 tokens to the 9994. 15,000 reported tokens give 1.5, while 10 and
    // 40,000 end at the bounds 0.5 and 2.5.
    const history = [...turn(9994), reply('Done', { usage: { input, cacheRead: 0, cacheWrite: 0 } })];
    expect(calibration(history, 128_000)).toBe(factor);
    // A fold recorded after the report brings the factor back to 1.
    history.push(withFolds(user('More'), [{ id: 'b1', from: 0, to: 2, summary: SUMMARY } as Fold]));
    expect(calibration(history, 128_000)).toBe(1);
  });

  it.each([
    ['a summary', async () => reply(SUMMARY), SUMMARY],
    ['a summary that was cut off', async () => reply(SUMMARY, { stopReason: 'length' }), '#2 → file0'],
    ['an empty one', async () => reply(' '), '#2 → file0'],
    ['a failing request', () => Promise.reject(new Error('Down')), '#2 → file0'],
  ])('folds the oldest steps down to the target, given %s', async (_, complete, summary) => {
    // Six steps make about 18,000 tokens, above the 16,000 of hardLimit for this window. Folding
    // three of them leaves about 9000 and the summary. Where the reply can't be used, the text
    // comes from mechanicalSummary, hence the arrow line.
    const history = turn(...Array(6).fill(3000));
    const phases: unknown[] = [];
    const options = { window: 32_000, complete, onAuto: (phase: string) => phases.push(phase) };
    const { raw, blocks, size, before } = await tieredPrepare(history, options);
    expect(folded(raw)).toEqual(['b1 1-6 t1']);
    expect(seen(raw)).toContain(summary);
    expect([before > 16_000, size < 10_000]).toEqual([true, true]);
    // Apart from the marks, the messages are as they were. A second run finds nothing to do, so
    // the phases stay at one start and one done.
    expect(raw.map(({ lumivane: _, ...fields }) => fields)).toEqual(history);
    expect((await tieredPrepare(raw, options)).committed).toBe(false);
    expect(phases).toEqual(['start', 'done']);
    // The blocks sit on the last message, #12. A record with the right timestamp rebuilds the same
    // history, and one with a wrong timestamp is left out.
    expect(attachRecords(history, [{ at: 12, atTs: history[12].timestamp, blocks }])).toEqual(raw);
    expect(attachRecords(history, [{ at: 12, atTs: -1, blocks }])).toEqual(history);
  });

  it('gives up the recent steps when it must, but never the last one or the request', async () => {
    // The tail would normally protect both steps, since the last one alone has only two of the
    // four messages required.
    expect(folded((await tieredPrepare(turn(9000, 9000), { window: 32_000 })).raw)).toEqual(['b1 1-2 t1']);
    expect((await tieredPrepare(turn(20_000), { window: 32_000 })).committed).toBe(false);
  });

  it('warns in the view alone before it comes to that', async () => {
    // About 105,000 tokens, close to the 111,616 that hardLimit gives for USUAL_WINDOW.
    const history = turn(...Array(15).fill(7000));
    const { view, raw } = await tieredPrepare(history);
    expect(textOf(view.at(-1)!)).toContain('almost full');
    expect(raw).toEqual(history);
  });
});
