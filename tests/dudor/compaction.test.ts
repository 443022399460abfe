import type { SessionConfig } from '@lumivane/core/channels';
import sharp from 'sharp';
import { beforeAll, describe, expect, it } from 'vitest';
import { gate, type ModelRequest, type Reply, startFakeModel, textOf } from '../harness/fake-model.ts';
import { type Application, createSandbox, startApplication, step } from '../harness/index.ts';
import { answered, chooseFolder, composer, openZarize, say } from '../zarize/steps.ts';
import { runTurn } from './steps.ts';

const SUMMARY = 'The first files were read, and they hold only numbers.';
/** Some 5,000 tokens each, with a word that is only in the file, far from its beginning. */
const fileOf = (n: number) => `${'1234567 '.repeat(50)}\nsecret${n}\n${`${'1234567 '.repeat(25)}\n`.repeat(96)}`;
const FILES = Object.fromEntries([0, 1, 2, 3, 4, 5].map((n) => [`home/p/${n}.txt`, fileOf(n)]));
const ENGINES = [
  { name: 'Revazez', engine: 'flash', read: 'read_file' },
  { name: 'Dudor', engine: 'pro', read: 'read' },
] as const;

type Step = string | Reply;

/** A model that tells requests for a summary from the conversation's, and counts the tools' declarations too. */
async function startModel() {
  const own = { steps: [] as Step[], sent: [] as ModelRequest[], summary: SUMMARY as Step };
  const model = await startFakeModel((request) => {
    if (request.tools.length === 0) return own.summary;
    own.sent.push(request);
    const step = own.steps.shift() ?? 'Done.';
    const input = Math.ceil(JSON.stringify(request.body).length / 4);
    return { ...(typeof step === 'string' ? { text: step } : step), usage: { input } };
  });
  const history = () => own.sent.at(-1)!.body.messages.slice(1).map(textOf).join('\n');
  return Object.assign(own, model, { history });
}

const using = (name: string, args: object = {}): Step => ({ tools: [{ name, args }] });
const reading = (tool: string, ...files: number[]) => files.map((n) => using(tool, { path: `${n}.txt` }));
const cardsOf = ({ tools, errors }: Awaited<ReturnType<typeof runTurn>>) => [
  ...tools.flatMap(({ name, status, detail }) =>
    name === 'compact_context' ? (status === 'err' ? 'failed' : detail) : [],
  ),
  ...errors,
];
const SAVED = expect.stringContaining('→');

it.each(ENGINES)('folds on $name, and keeps the folds over a rewind and a restart', async ({ name, read }) => {
  const model = await startModel();
  await using _ = model;
  const sandbox = createSandbox();
  let app = await startApplication({ sandbox, files: FILES, env: model.env, answers: [[sandbox.path('home/p')]] });
  const { page } = app;
  async function ask(question: string, ...steps: Step[]) {
    model.steps.push(...steps, `Answer to ${question}`);
    await say(app.page, question);
    await answered(app.page, `Answer to ${question}`);
  }
  async function inModelMenu(act: () => Promise<void>) {
    await app.page.getByRole('button', { name: /^模型/ }).click();
    await act();
    await app.page.keyboard.press('Escape');
  }
  const switchTiered = () => inModelMenu(() => app.page.getByRole('switch', { name: '分层压缩' }).click());
  const summaries = () => model.history().match(/\[已压缩 b\d+ · #\d+–#\d+/g) ?? [];

  await step('switches tiered compaction on', async () => {
    await openZarize(page);
    await chooseFolder(page);
    await page.getByRole('button', { name: /^引擎/ }).click();
    await page.getByRole('menuitemradio', { name }).click();
    await page.getByRole('button', { name: `引擎: ${name}` }).waitFor();
    // Switched on later, its tools are announced in the middle of the history.
    await ask('hello', ...reading(read, 0));
    await switchTiered();
    await ask('more', ...reading(read, 1, 2));
    expect(model.sent.at(-1)!.tools).toContain('context_compress');
    expect(model.sent.at(-1)!.tools).not.toContain('compact_context');
  });

  await step('lowers the cap', async () => {
    await inModelMenu(() => page.locator('.dial-setting .seg button').first().click());
    await ask('capped');
    const [large, small] = model.sent.slice(-2).map(({ body }) => JSON.stringify(body.messages).length);
    expect(small).toBeLessThan(large! - 20_000);
    expect(model.history()).toContain(SUMMARY);
    expect(model.history()).not.toContain('secret0');
    expect(await page.locator('.chat-thread').getByText('已压缩上下文').count()).toBe(1);
  });
  const first = summaries();

  await step('compacts by hand', async () => {
    await inModelMenu(() => page.locator('.dial-setting .seg button').last().click());
    await ask('unwanted', ...reading(read, 3, 4, 5));
    await say(page, '/compact now');
    await answered(page, '上下文已压缩');
    await ask('after');
    expect(model.history()).not.toContain('secret3');
  });

  await step('rewinds', async () => {
    const unwanted = page.locator('[data-message]', { hasText: /^unwanted/ }).first();
    await unwanted.hover();
    await unwanted.getByRole('button', { name: '回到这条消息之前' }).click();
    await page.getByRole('button', { name: '回退', exact: true }).click();
    await expect.poll(() => composer(page).inputValue(), { timeout: 15_000 }).toBe('unwanted');
    await ask('rewound');
    expect(summaries()).toEqual(first);
    expect(model.history()).not.toContain('unwanted');
  });

  await step('restarts', async () => {
    const before = model.history();
    app = await app.restart();
    await app.page
      .getByRole('button', { name: /上下文/ })
      .first()
      .waitFor();
    await ask('restarted');
    expect(model.history()).toBe(`${before}\nAnswer to rewound\nrestarted`);
  });

  await step('switches it off', async () => {
    await switchTiered();
    await ask('off');
    expect(model.sent.at(-1)!.tools).not.toContain('context_compress');
    expect(model.history()).toMatch(/secret0.*secret1.*secret2/s);
  });
});

describe('without the chat’s views', () => {
  let app: Application;
  let model: Awaited<ReturnType<typeof startModel>>;
  let chats = 0;

  beforeAll(async () => {
    model = await startModel();
    const picture = await sharp({ create: { width: 8, height: 8, channels: 3, background: 'red' } })
      .png()
      .toBuffer();
    app = await startApplication({ files: { ...FILES, 'home/p/red.png': picture }, env: model.env });
    return model.close;
  });

  function openChat(settings: Partial<SessionConfig>) {
    const [sid, config] = [`.vibe::${++chats}`, { root: app.sandbox.path('home/p'), ...settings }];
    model.summary = SUMMARY;
    function turn(text: string, ...steps: Step[]) {
      model.steps = steps;
      return runTurn(app.page, sid, config, text);
    }
    const shown = async () =>
      JSON.stringify((await app.page.evaluate((sid) => window.kq.agent.context(sid), sid)).items);
    return { sid, config, turn, shown };
  }

  describe.each(ENGINES)('$name', ({ engine, read }) => {
    it('answers /compact with one card, and loses nothing when the summary fails', async () => {
      const { turn, shown } = openChat({ engine, tiered: true, ctxCap: 100_000 });
      await turn('Hello');
      const tooShort = await turn('/compact');
      expect([tooShort.text, cardsOf(tooShort)]).toEqual(['对话还很短，不用压缩', []]);
      await turn('Read them all', ...reading(read, 0, 1, 2, 3, 4, 5));
      model.summary = { error: { status: 400 } };
      const compacted = await turn('/compact');
      expect([compacted.text, cardsOf(compacted)]).toEqual(['上下文已压缩', [SAVED]]);
      expect(await shown()).not.toContain('secret0');

      await turn('What was in it?', using('context_search', { query: 'secret0' }));
      expect(model.history()).toMatch(/机械摘要.*Read them all.*（在 b\d 里）\n.*secret0/s);
      const blockId = /（在 (b\d) 里）/.exec(model.history())![1];
      await turn('Show it', using('context_decompress', { blockId }));
      expect(model.history()).toContain('secret1');
    });

    it('lets the model fold, from its next step on', async () => {
      const { turn } = openChat({ engine, tiered: true, ctxCap: 64_000 });
      await turn('Read them all', ...reading(read, 0, 1, 2, 3, 4, 5));
      expect(model.history()).toContain('［lumivane 提醒］');
      await turn('Tidy up', using('context_compress', { from: '#0', to: '#2', summary: SUMMARY }));
      expect(model.history()).toMatch(/^\[已压缩 b1.*Read them all.*secret1.*下一步起生效/s);
      expect(model.history()).not.toContain('secret0');
    });

    it('folds between two steps of a turn, with one card', async () => {
      const { turn } = openChat({ engine, tiered: true, ctxCap: 48_000 });
      const cards = cardsOf(await turn('Read them all', ...reading(read, 0, 1, 2, 3, 4)));
      expect(cards).toEqual([SAVED]);
      expect(model.history()).toMatch(/Read them all.*自动折叠.*secret4/s);
      expect(model.history()).not.toContain('secret0');
    });

    it('folds after an overflow', async () => {
      const { turn } = openChat({ engine, tiered: true });
      await turn('Read them', ...reading(read, 0, 1), { overflow: true });
      // Pi ends its turn with the error, where the built-in loop asks again.
      if (engine === 'pro') await turn('Again');
      expect(model.history()).toContain(SUMMARY);
      expect(model.history()).not.toContain('secret0');
    });
  });

  it('has Pi’s own compaction stopped, done and not repeated, and finds its summary in a later fold', async () => {
    const { sid, config, turn } = openChat({ engine: 'pro', ctxCap: 100_000 });
    await turn('Read them all', ...reading('read', 0, 1, 2, 3, 4, 5));
    model.summary = { text: [gate()] };
    const asked = model.request(model.requests.length);
    const stopped = turn('/compact');
    await asked;
    await app.page.evaluate((sid) => window.kq.agent.abort(sid), sid);
    expect(cardsOf(await stopped)).toEqual(['failed']);

    model.summary = 'Remember the zebra.';
    const compacted = await turn('/compact keep animals');
    expect([compacted.text, cardsOf(compacted)]).toEqual(['上下文已压缩', [SAVED]]);
    expect((await turn('/compact')).errors).toEqual([]);

    Object.assign(config, { tiered: true, ctxCap: 32_000 });
    model.summary = SUMMARY;
    await turn('Go on');
    expect(model.history()).not.toContain('zebra');
    await turn('Which animal?', using('context_search', { query: 'zebra' }));
    expect(model.history()).toContain('Remember the zebra.');
  });

  it('carries tools, pictures and a compaction from Revazez to Dudor and back', async () => {
    const { sid, config, turn } = openChat({ engine: 'flash' });
    const wire = () =>
      model.sent
        .at(-1)!
        .body.messages.slice(1)
        .map((message) => ({
          ...{ role: message.role, text: textOf(message), answers: message.tool_call_id },
          calls: message.tool_calls?.map(({ id, function: call }) => [id, call.name, call.arguments]),
        }));
    async function switchTo(engine: 'flash' | 'pro') {
      await app.page.evaluate(([sid, engine]) => window.kq.agent.switchEngine(sid, engine), [sid, engine] as const);
      config.engine = engine;
    }
    await turn('Read one', ...reading('read_file', 0));
    await turn('Compact', using('compact_context'));
    await turn('Look', using('read_file', { path: 'red.png' }), ...reading('read_file', 1));
    expect(JSON.stringify(model.sent.at(-1)!.body)).toContain('data:image/png');
    // Pictures are left behind on the way to Dudor, as they are when a chat is saved.
    await switchTo('pro');
    await switchTo('flash');
    await turn('Still you?');
    const onRevazez = wire();
    expect(model.history()).toMatch(new RegExp(`${SUMMARY}.*Look.*图片已省略.*secret1`, 's'));

    await switchTo('pro');
    await turn('Now on Pi', ...reading('read', 2));
    const onDudor = wire();
    expect(model.sent.at(-1)!.tools).toContain('read');
    expect(onDudor.slice(0, onRevazez.length)).toEqual(onRevazez);

    await switchTo('flash');
    await turn('And back');
    expect(model.sent.at(-1)!.tools).toContain('read_file');
    expect(wire().slice(0, -2)).toEqual(onDudor);

    await switchTo('pro');
    await turn('Look again', using('read', { path: 'red.png' }));
    await switchTo('flash');
    await turn('What colour?');
    expect(JSON.stringify(model.sent.at(-1)!.body)).toContain('data:image/png');
  });
});
