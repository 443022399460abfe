/*
 * Measures what an agent's turns on a song cost, with a fake model that gives prepared replies:
 * first the characters that the requests carry, then the time of ten edits of a song against ten
 * of a text file. Both parts share one application, one project and the list `model.requests`,
 * from which they cut their own turn by the count noted before it. The name given to `turn`
 * chooses the conversation, so turns under one name build on each other.
 */
import { readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type ModelRequest, type Reply, startFakeModel, textOf } from '../tests/harness/fake-model.ts';
import { startMusic } from '../tests/harness/index.ts';
import { byTurns, timed } from './measuring.ts';

const CALLS = 10;
/** The conversation that is about no song. */
const FILES = 'files';
/** With the two that begin and the one that ends the turn. */
const ROUNDS = 20;

/**
 * Sixteen notes, 240 ticks apart, with pitches from 48 to 71. Bar 1 has 48 + (5 + 6) % 24 = 59 at
 * step 2; neighbouring bars differ, and the pattern returns after 24 bars.
 */
const notes = (bar: number) =>
  Array.from({ length: 16 }, (_, step) => ({
    onsetTickInBar: step * 240,
    durationTicks: 200,
    midiPitch: 48 + ((bar * 5 + step * 3) % 24),
  }));
const clip = (trackId: string, startBar: number, length: number) => ({
  ...{ cmd: 'writeBarClip', trackId, startBar, endBar: startBar + length - 1 },
  bars: Array.from({ length }, (_, bar) => ({ barNumber: startBar + bar, notes: notes(startBar + bar) })),
});
const track = (id: string) => ({ cmd: 'addTrack', track: { id, name: id, kind: 'instrument' } });
const edit = (...commands: object[]) => ({ name: 'tessik_edit', args: { commands } });

async function start() {
  const model = await startFakeModel('Done.');
  const app = await startMusic({ env: model.env, language: 'en' });
  const folder = join(app.sandbox.library, '.music', readdirSync(join(app.sandbox.library, '.music'))[0]!);
  const path = join(folder, readdirSync(folder).find((name) => name.endsWith('.tessik.json'))!);
  // Each reply with tools leads to one more request, and the closing `Done.` ends the turn: ten
  // replies make eleven requests. An empty path leaves out the `music` option.
  const turn = (name: string, ...replies: Reply[]) => {
    model.reply(...replies, 'Done.');
    return app.page.evaluate(
      async ([sid, root, music]) => {
        await window.kq.agent.configure(sid, { root, perm: 'bypass', ...(music && { music: { path: music } }) });
        await window.kq.agent.prompt(sid, 'Go');
      },
      [`.vibe::${name}`, folder, name === FILES ? '' : path] as const,
    );
  };
  return { app, model, folder, turn };
}

type Bench = Awaited<ReturnType<typeof start>>;

async function* tenCalls({ model, folder, turn }: Bench) {
  const file = join(folder, 'notes.txt');
  writeFileSync(file, 'line 0\n');
  let line = 0;
  // As long as what the model writes for a song.
  const written = JSON.stringify(clip('lead', 1, 1));
  const edits = () =>
    Array.from({ length: CALLS }, (): Reply => {
      const args = { path: file, old_text: `line ${line}\n`, new_text: `${written}\nline ${++line}\n` };
      return { tools: [{ name: 'edit_file', args }] };
    });
  // Goes on through the rounds too, up to bar 80: writing a bar a second time would put the same
  // notes there and change nothing.
  let bar = 0;
  const clips = () => Array.from({ length: CALLS }, (): Reply => ({ tools: [edit(clip('lead', ++bar, 1))] }));
  /** A call that is refused, or changes nothing, is no edit. */
  const made = async (done: RegExp, name: string, replies: Reply[]) => {
    const begun = model.requests.length;
    const time = await timed(() => turn(name, ...replies));
    // The turn's first request has no result of this turn yet, so it is passed over. Each later
    // one ends with the result of the call before it, and `findLast` leaves aside those from
    // earlier in the conversation.
    const results = model.requests
      .slice(begun + 1)
      .map(({ body }) => textOf(body.messages.findLast(({ role }) => role === 'tool')!));
    const other = results.find((text) => !done.test(text));
    if (other !== undefined || results.length !== CALLS) throw new Error(`Not each call was an edit: ${other}`);
    return time;
  };
  // The clips go to the track `lead`, so it has to be there first. Neither of these two turns is
  // timed.
  await turn('songs', { tools: [edit(track('lead'))] });
  await turn(FILES, { tools: [{ name: 'read_file', args: { path: file } }] });
  const [song, plain]: [number[], number[]] = [[], []];
  for (let round = 0; round < 8; round++) {
    song.push(await made(/^\{"ok":true(?!.*"changed":false)/, 'songs', clips()));
    plain.push(await made(/^Edited /, FILES, edits()));
  }
  const name = `a turn of ${CALLS} edits of a song, against as many of a file`;
  yield { name, ...byTurns(song, plain), unit: 'ms', aim: 1.3 };
}

const sizeOf = (value: unknown) => JSON.stringify(value).length;

/** The conversation that a turn's requests carry: as it was sent, and with every result whole and without the song's state. */
function conversationSizes(requests: readonly ModelRequest[]): [sent: number, whole: number] {
  // A result counts with the text it had when it was first sent, even where later requests carry a
  // shorter one in its place. This needs the requests in the order in which they were made.
  const results = new Map<string, string>();
  const messages = requests.flatMap(({ body }) => body.messages.filter(({ role }) => role !== 'system'));
  const whole = messages.map((message) => {
    const { tool_call_id: id } = message;
    if (!id) return textOf(message).includes('compact L0]') ? 0 : sizeOf(message);
    if (!results.has(id)) results.set(id, textOf(message));
    return sizeOf({ ...message, content: results.get(id) });
  });
  const sum = (sizes: number[]) => sizes.reduce((all, size) => all + size, 0);
  return [sum(messages.map(sizeOf)), sum(whole)];
}

async function* characters({ model, turn }: Bench) {
  const parts = ['keys', 'bass', 'strings'];
  await turn('long', { tools: [edit(...parts.flatMap((id) => [track(id), clip(id, 1, 32)]))] });
  const section = { type: 'verse', startBar: 1, endBar: 32 };
  const begun = model.requests.length;
  // Seventeen rounds, since the two replies before them and the closing answer make up the twenty.
  // Every third is an edit, which by the same remainder falls on `strings`, in bars 35 to 47,
  // beyond those that the views ask for.
  const work = Array.from({ length: ROUNDS - 3 }, (_, round): Reply => {
    const trackId = parts[round % parts.length]!;
    const look = { name: 'tessik_get_ir_view', args: { scope: { trackIds: [trackId], bars: [1, 16] } } };
    return { tools: [round % 3 === 2 ? edit(clip(trackId, 33 + round, 1)) : look] };
  });
  await turn(
    'rounds',
    { tools: [{ name: 'tessik_stage', args: { action: 'start' } }] },
    { tools: [{ name: 'tessik_set_blueprint', args: { sections: [section] } }] },
    ...work,
  );
  const requests = model.requests.slice(begun);
  const [sent, whole] = conversationSizes(requests);
  const name = `characters of the conversation sent in a turn of ${requests.length} requests, with and without digests`;
  yield { name, value: sent / 1000, baseline: whole / 1000, unit: 'k', aim: 1 / 3 };
  const all = requests.reduce((sum, { body }) => sum + sizeOf(body), 0);
  // The first request still has every tool in full.
  const [first] = requests as [ModelRequest];
  const around = sizeOf(first.body) - conversationSizes([first])[0];
  // Charges each request with the full prompt and tools of the first, and adds the conversation
  // with its results whole.
  const baseline = (requests.length * around + whole) / 1000;
  yield { name: 'the same with the prompt and all tools', value: all / 1000, baseline, unit: 'k' };
}

export default async function* musicAgentBench() {
  const bench = await start();
  try {
    // Comes first, so the ten edits are later timed on a song that already has three tracks of 32
    // bars.
    yield* characters(bench);
    yield* tenCalls(bench);
  } finally {
    await bench.app.close();
    await bench.model.close();
  }
}
