/*
 * Tests the widget tools and the widget code beneath them from the outside. The first groups call
 * `runWidgetTool` with made-up histories to pin down when a guide is repeated and when a cap
 * refuses. The next feed cut-off and damaged arguments to the record functions, which must neither
 * throw nor report a runtime error. The last drives the stream with fake timers. The caps tests
 * use a different `sid` each, because widgets shown under one id add up across calls.
 */
import { parseStreamingJson } from '@earendil-works/pi-ai/utils/json-parse';
import { setLang } from '@lumivane/core/i18n';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { Message } from '../messages/index.ts';
import { checkShowWidgetArgs, checkWidgetSpec, partialWidgetRecord, widgetRecordOf } from '../widgets/index.ts';
import { createWidgetStream, runWidgetTool, widgetExamples } from './index.ts';

// The expected texts are English, and the first test switches the language.
beforeEach(() => setLang('en'));
// The stream test installs fake timers; they are undone here even when it fails.
afterEach(() => vi.useRealTimers());

const read = (modules: unknown, history?: Message[]) =>
  runWidgetTool('s', 'read_widget_guide', { modules }, history, 'r');
const result = (toolCallId: string, text: string, isError = false) =>
  ({ role: 'toolResult', toolCallId, isError, content: [{ type: 'text', text }] }) as Message;

describe('the guides', () => {
  it.each(['zh', 'en'] as const)('hold only samples that are valid, in %s', (lang) => {
    setLang(lang);
    const examples = widgetExamples();
    // A fixed number keeps the next check from passing on an empty list.
    expect(examples).toHaveLength(11);
    expect(examples.map(checkShowWidgetArgs).filter(({ ok }) => !ok)).toEqual([]);
  });

  it('come once each, in the order asked, and again after compaction', () => {
    // Asks for an unknown name and a repeated one, and expects just two parts back.
    const [chart, core = ''] = read(['chart', 'nope', 'core', 'chart']).split('\n\n---\n\n');
    expect([chart, core]).toEqual([
      read('chart'),
      expect.stringMatching(/^# Widget guide · core \(general rules\)\n.*```$/s),
    ]);
    expect(read(['core', 'chart'], [result('r', core)])).toBe(`(core was already read above)\n\n---\n\n${chart}`);
    // The first 500 characters stand for a guide cut short by compaction, so the full text must
    // come again.
    expect(read('core', [result('r', core.slice(0, 500))])).toBe(core);
    // A name that plain objects inherit must not pass for a module.
    expect(() => read(['toString'])).toThrow('core / chart / controls / stepper / diagram / html');
  });
});

describe('the caps of a conversation', () => {
  const page = (length = 1) => ({ title: 't', fallback: 'f', html: 'x'.repeat(length) });
  const show = (sid: string, id: number, args: object, history?: Message[]) => () =>
    runWidgetTool(sid, 'show_widget', args, history, `c${id}`);

  // The history holds calls c0 to c20, of which c0 failed, leaving 20. The loop runs c20 again
  // without counting it twice, and c21 to c30 bring the total to 30, so c31 is refused.
  it('count the widgets of the history and those shown since, but no failed one', () => {
    const content = Array.from({ length: 21 }, (_, n) => ({
      type: 'toolCall',
      id: `c${n}`,
      name: 'show_widget',
      arguments: page(),
    }));
    const history = [{ role: 'assistant', content } as unknown as Message, result('c0', 'no', true)];
    for (let id = 20; id <= 30; id++) expect(show('many', id, page(), history)()).toContain('(sandboxed page)');
    expect(show('many', 31, page(), history)).toThrow('already has 30 widgets (max 30)');
    expect(show('many', 31, {}, history)).toThrow('The widget is invalid');
    // Another conversation without history starts from zero, though the first is full.
    expect(show('other', 31, page())).not.toThrow();
  });

  // Ten pages make a little over 2,000,000 bytes and fit; an eleventh would pass 2,097,152.
  it('hold the total size', () => {
    for (let id = 0; id < 10; id++) show('large', id, page(200_000))();
    expect(show('large', 10, page(200_000))).toThrow('max 2MB');
  });
});

describe('what a model may write', () => {
  it('gives a valid preview or waits, at every prefix of a call', () => {
    for (const { module: _, ...args } of widgetExamples()) {
      const json = JSON.stringify(args);
      // The id must not change between the first preview and the finished call.
      const { id } = widgetRecordOf('call', args);
      let previews = 0;
      for (let length = 0; length <= json.length; length++) {
        const record = partialWidgetRecord('call', parseStreamingJson(json.slice(0, length)));
        // The opening `{"title":"` takes 10 characters, so the title's first letter is the 11th.
        // From 12 characters on a record must exist.
        if (!record) expect(length).toBeLessThan(12);
        else if (record.id !== id || record.err || (record.spec && !checkWidgetSpec(record.spec).ok))
          expect.fail(json.slice(0, length));
        if (record?.spec || record?.html) previews++;
      }
      // Without this, a function that waited through the whole call would pass.
      expect(previews).toBeGreaterThan(0);
    }
  });

  it('never throws, whatever stands anywhere in it', () => {
    const deep = JSON.parse(`${'['.repeat(3000)}${']'.repeat(3000)}`);
    const junk: unknown[] = [
      undefined,
      null,
      -1,
      1e308,
      true,
      '',
      '=(',
      '{',
      'constructor',
      [],
      [null],
      [[]],
      {},
      { toString: 1 },
    ];
    // Yields the junk in place of the value itself, then copies of the value with one spot damaged
    // at any depth. `{ title: 't' }` gives 28 variants: 14 for the whole and 14 for the title.
    // Copying leaves the example intact for the next variant.
    function* damaged(value: unknown): Generator<unknown> {
      yield* junk;
      if (typeof value !== 'object' || value === null) return;
      for (const [key, member] of Object.entries(value)) {
        for (const other of damaged(member))
          yield Object.assign(Array.isArray(value) ? [...value] : { ...value }, { [key]: other });
      }
    }
    expect(
      partialWidgetRecord('call', { title: 't', spec: { v: 1, layout: { type: 'stack', children: deep } } }),
    ).toBeDefined();
    const faults: string[] = [];
    for (const example of widgetExamples()) {
      for (const args of damaged(example)) {
        const { err = '' } = widgetRecordOf('call', args);
        partialWidgetRecord('call', args);
        // These are the engine's own error texts. Finding one in `err` means a check crashed and
        // the crash was passed off as a validation message.
        if (/Cannot |is not a function|is not iterable|call stack/.test(err)) faults.push(err);
      }
    }
    expect(faults).toEqual([]);
  });
});

it('streams a call from its title on, throttled, and ends it at once', () => {
  vi.useFakeTimers();
  const events: unknown[] = [];
  const stream = createWidgetStream(({ id, args, done }) => events.push([id, args.fallback, done]));
  const write = (id: string, json: string) => stream.feedJson(id, 'show_widget', json);
  stream.feedJson('x', 'bash', '{"title":"t"');
  write('a', '{"tit');
  write('a', '{"title":"t","fallback":"1');
  write('a', '{"title":"t","fallback":"12');
  write('b', '{"title":"t","fallback":"b');
  // At 100 ms the "12" of call a is still waiting, so "123" replaces it and goes out within the
  // next 20 ms.
  vi.advanceTimersByTime(100);
  write('a', '{"title":"t","fallback":"123');
  vi.advanceTimersByTime(20);
  // More than the interval has passed since "b", so "bb" goes out at once and "bbb" has to wait.
  write('b', '{"title":"t","fallback":"bb');
  write('b', '{"title":"t","fallback":"bbb');
  // The tool is also recognised under a prefixed name.
  const name = 'mcp__lumivane_kvr1__show_widget';
  stream.feed({
    type: 'toolcall_end',
    toolCall: { type: 'toolCall', id: 'a', name, arguments: { fallback: 'whole' } },
  });
  // Drops the waiting "bbb"; running all timers afterwards shows that nothing is sent late.
  stream.end();
  vi.runAllTimers();
  expect(events).toEqual([
    ['a', '1', undefined],
    ['b', 'b', undefined],
    ['a', '123', undefined],
    ['b', 'bb', undefined],
    ['a', 'whole', true],
  ]);
});
