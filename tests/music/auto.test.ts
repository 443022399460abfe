/*
 * Runs the automatic mode, which takes a song through eight stages, against a fake model whose
 * replies are scripted by stage. stageOf() reads the stage from a request's system prompt, WORK
 * supplies the tool calls for it, and an advance call carries the run on. Gates hold replies back
 * and report that a request has come in, so the tests can stop, take over, kill or restart at a
 * known point. The first test goes through to the exported file and then asks for a listening
 * pass; the second meets refusals and sudden ends.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { gate, type ModelRequest, type Reply, startFakeModel } from '../harness/fake-model.ts';
import { musicEngineOf, startMusic, step } from '../harness/index.ts';

const soon = { timeout: 30_000 };

const edit = (...commands: object[]) => ({ name: 'tessik_edit', args: { commands } });
const advance = { name: 'tessik_stage', args: { action: 'advance' } };
/**
 * For a kind other than instrument the condition is false, and spreading false adds nothing, so a
 * vocal track carries no instrument field.
 */
const addTrack = (id: string, kind = 'instrument') => ({
  cmd: 'addTrack',
  track: { id, name: id, kind, ...(kind === 'instrument' && { instrument: { engine: 'synth', program: 0 } }) },
});
const note = { onsetTickInBar: 0, durationTicks: 960, midiPitch: 60, velocity: 60 };
/**
 * The clip spans bars 1 to 4 but holds one note, in bar 1. What more contains is spread last, so
 * it can add a lyric or replace a field of the note.
 */
const write = (trackId: string, more: object = {}) => ({
  ...{ cmd: 'writeBarClip', trackId, startBar: 1, endBar: 4 },
  bars: [{ barNumber: 1, notes: [{ ...note, ...more }] }],
});
const sections = [{ type: 'verse', startBar: 1, endBar: 4 }];
const master = { preset: 'custom', custom: { outputs: [{ format: 'wav', bitDepth: 16 }] } };

/** What a model does at its first request in each stage. */
const WORK: Reply['tools'][] = [
  [
    { name: 'tessik_set_blueprint', args: { sections, totalBars: 4 } },
    edit(...['a', 'b', 'c'].map((id) => addTrack(id))),
    advance,
  ],
  [edit(write('a'), addTrack('Voice', 'vocal')), advance],
  [edit(write('Voice', { lyric: { text: 'rain' } })), advance],
  [edit(write('b'), write('c')), advance],
  [{ name: 'tessik_list_blobs', args: { trackId: 'Voice' } }, advance],
  [advance],
  [{ name: 'tessik_bounce_and_probe' }],
  [{ name: 'tessik_export_master', args: master }, advance],
];

/**
 * Takes the digit from （3/8） or (3/8), with wide or plain brackets. One of the two groups stays
 * undefined, so find(Boolean) picks the one that matched. Without a stage the result is 0, for
 * which WORK has no entry.
 */
const stageOf = ({ system }: ModelRequest) =>
  Number(/（(\d)\/8）|\((\d)\/8\)/.exec(system)?.slice(1).find(Boolean) ?? 0);
/**
 * Splitting by the marker gives one part more than there are markers: two clips make three parts,
 * so the count is 2.
 */
const clipsIn = ({ body }: ModelRequest) => JSON.stringify(body.messages).split('"input_audio":{').length - 1;

it('makes a whole song of one sentence, and says where it stands when it is stopped, resumed and taken over', async () => {
  // Stages 3 and 6 are the stopping points: waits holds the reply back, and reached tells the test
  // that the request is there.
  const waits = new Map([3, 6].map((stage) => [stage, gate()]));
  const reached = new Map([3, 6].map((stage) => [stage, gate()]));
  const seen: number[] = [];
  const model = await startFakeModel((request) => {
    const stage = stageOf(request);
    // The user's question is answered before the stage is noted, so it adds nothing to seen and
    // can't pass for a stage's first request.
    if (JSON.stringify(request.body.messages).includes('现在到哪了')) return 'Half way.';
    const isFirst = !seen.includes(stage);
    seen.push(stage);
    reached.get(stage)?.open();
    if (stage === 7 && !isFirst) return { text: 'It sounds good.', tools: [advance] };
    return { after: waits.get(stage), text: `Stage ${stage}.`, tools: WORK[stage - 1] };
  });
  onTestFinished(model.close);
  await using app = await startMusic({ env: model.env });
  const { page } = app;
  await page.keyboard.press('Control+Shift+Backslash');
  const panel = page.locator('.mu-chat');
  const button = (name: string) => panel.getByRole('button', { name, exact: true });

  await step('starts and stops', async () => {
    await panel.getByRole('button', { name: /^模型/ }).click();
    await page.getByRole('menuitemradio', { name: /Mock Audio/ }).click();
    await button('全自动').click();
    await panel.getByLabel('卡住时替我放行').check();
    await panel.locator('textarea').fill('一首关于雨的歌');
    await panel.locator('textarea').press('Enter');
    await reached.get(3);
    await panel.getByText('3/8').waitFor(soon);
    // The run is still busy, with its reply held at stage 3, so the message is refused and its
    // text has to stay in the field.
    await panel.locator('textarea').fill('再快一点');
    await panel.locator('textarea').press('Enter');
    await page.getByText('全自动进行时不收消息').waitFor(soon);
    expect(await panel.locator('textarea').inputValue()).toBe('再快一点');
    await panel.locator('.composer-go.stop').click();
    await panel.getByText('全自动被用户停下，停在「作词」阶段').waitFor(soon);
  });

  await step('resumes and takes over', async () => {
    // The gate of stage 3 is never opened. Deleting it before the run resumes lets the repeated
    // request through; otherwise the run would hang there again.
    waits.delete(3);
    await button('接着自动').click();
    await reached.get(6);
    await panel.getByText('6/8').waitFor(soon);
    await button('接手').click();
    await panel.getByText('全自动被用户接手，停在「人声修音」阶段').waitFor(soon);
    waits.delete(6);
    await panel.locator('textarea').fill('现在到哪了？');
    await panel.locator('textarea').press('Enter');
    await panel.getByText('Half way.').waitFor(soon);
    // The model can only answer where the run stands if it is told, so the note about the takeover
    // must be among the messages sent to it.
    expect(JSON.stringify(model.requests.at(-1)!.body.messages)).toContain('停在「人声修音」阶段');
  });

  await step('lets it finish', async () => {
    await button('全自动').click();
    await button('接着自动').click();
    await panel.getByText('整首已经走完所有阶段').waitFor({ timeout: 60_000 });
    await panel
      .getByTitle(/exports.未命名工程\.wav$/)
      .getByRole('button', { name: '在文件夹中显示' })
      .waitFor();
    expect(await button('全自动').getAttribute('aria-pressed')).toBe('false');
    // Stages 3, 6 and 7 are asked more than once. The Set drops the repeats and keeps the order of
    // first sight, so this also proves that the stages came in turn.
    expect([...new Set(seen)]).toEqual([1, 2, 3, 4, 5, 6, 7, 8]);
  });

  await step('has it listen', async () => {
    // In a conversation, too, the mix is heard once, right after the check, and kept nowhere.
    const probe = { name: 'tessik_bounce_and_probe', args: { startBar: 1, endBar: 1 } };
    // Three replies serve three requests: the probe, another tool, the closing text. Sound belongs
    // in the request right after the probe, hence 0, 2, 0 below.
    model.reply({ tools: [probe] }, { tools: [{ name: 'tessik_get_ir_view' }] }, 'A bit dull.');
    await panel.locator('textarea').fill('听一遍');
    await panel.locator('textarea').press('Enter');
    await panel.getByRole('button', { name: '允许', exact: true }).click(soon);
    await panel.getByText('A bit dull.').waitFor(soon);
    // Over the whole test two requests carry sound, two clips each: the one after the probe of
    // stage 7 and the one after this probe.
    expect(model.requests.map(clipsIn).filter((count) => count > 0)).toEqual([2, 2]);
    expect(model.requests.slice(-3).map(clipsIn)).toEqual([0, 2, 0]);
    const chats = join(app.sandbox.library, '.vibe/.ai/chats');
    const saved = readdirSync(chats).filter((name) => name.endsWith('.json'));
    const withSound = saved.map((name) => readFileSync(join(chats, name), 'utf8').includes('UklGR'));
    // Comparing with [false] also demands that a chat was saved, since without files the Set would
    // be empty.
    expect([...new Set(withSound)]).toEqual([false]);
  });
}, 180_000);

it('keeps to the user’s rules, and loses nothing when the engine or the application ends in the middle', async () => {
  // The callback reads both variables when a request comes in. New gates therefore count for later
  // requests, while a reply already held keeps the gate it was given.
  let hold = gate();
  let asked = gate();
  const model = await startFakeModel((request) => {
    asked.open();
    return { after: hold, text: 'Working.', tools: WORK[stageOf(request) - 1] };
  });
  onTestFinished(model.close);
  let app = await startMusic({ env: model.env });
  let { page } = app;
  // A function rather than a fixed locator, because page is replaced when the application
  // restarts.
  const panel = () => page.locator('.mu-chat');
  const button = (name: string) => panel().getByRole('button', { name, exact: true });

  // op is handed over as an argument because the inner function runs in the page, where the test's
  // variables don't exist.
  const rule = (op: 'add' | 'remove') =>
    page.evaluate((op) => window.kq.agent.permRules({ op, list: 'ask', rule: 'tessik_export_master' }), op);
  const say = async (text: string) => {
    await panel().locator('textarea').fill(text);
    await panel().locator('textarea').press('Enter');
  };
  await step('starts against a rule', async () => {
    await page.keyboard.press('Control+Shift+Backslash');
    await button('全自动').click();
    // Nobody would be there to be asked.
    await rule('add');
    await say('一首关于雪的歌');
    await panel().getByText('你的权限规则 tessik_export_master').waitFor(soon);
    // The refusal has to come before the model is asked anything.
    expect(model.requests).toEqual([]);
    await rule('remove');
  });

  await step('allows only a plan', async () => {
    await say('一首关于雨的歌');
    await asked;
    // A level that is chosen meanwhile holds for what the model then wants to do.
    await panel().getByRole('button', { name: /^权限/ }).click();
    await page.getByRole('menuitemradio', { name: /计划/ }).click();
    // The held reply wants to set the blueprint and add tracks a, b and c. It arrives under the
    // plan level, so no track a may appear.
    hold.open();
    await panel().getByText('权限是「计划」时只看不改').waitFor(soon);
    expect(await page.locator('.mu-main').getByText('a', { exact: true }).count()).toBe(0);
    await panel().getByRole('button', { name: /^权限/ }).click();
    await page.getByRole('menuitemradio', { name: /手动/ }).click();
  });

  await step('loses the engine', async () => {
    // The new gates must be in place before the click: the old asked is already open and would let
    // the test go on before the next request.
    [hold, asked] = [gate(), gate()];
    await button('同意放行，接着自动').click();
    await asked;
    // The engine may lose its last second.
    const song = join(app.sandbox.library, '.music/未命名工程/未命名工程.tessik.json');
    await expect.poll(() => readFileSync(song, 'utf8')).toContain('"unattendedStall":true');
    process.kill(musicEngineOf(app.process.pid!), 'SIGKILL');
    await page.waitForTimeout(1000);
    // The reply is let go only after the engine was killed, so its tool calls belong to a run that
    // began with the old engine.
    hold.open();
    await panel().getByText('音乐引擎中途重新启动了').waitFor(soon);
  });

  // What was allowed right before the engine died may be lost with it.
  const resume = () => panel().getByRole('button', { name: /接着自动$/ });
  await step('restarts', async () => {
    [hold, asked] = [gate(), gate()];
    await resume().click();
    await asked;
    await page.waitForTimeout(1500);
    // The gate is still closed, so the restart falls between a request and its reply.
    app = await app.restart();
    ({ page } = app);
    await page.getByRole('button', { name: '音乐', exact: true }).click();
    await panel().getByText('一首关于雨的歌').last().waitFor(soon);
  });
  await step('goes on in a new chat', async () => {
    // What one conversation has begun, another can go on with.
    await button('新聊天').click();
    await button('全自动').click();
    await panel().getByText('停在「蓝图」', { exact: true }).waitFor(soon);
    await resume().click();
    // hold has stayed closed since the restart step, so the run can't get past 1/8 before the
    // panel is looked at.
    await panel().getByText('1/8').waitFor(soon);
    await app.quit();
  });
}, 180_000);
