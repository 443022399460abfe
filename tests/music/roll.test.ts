/*
 * Drives the roll in the running app with real pointer and key events, and checks the outcome
 * mostly in the engine's own tables, read through a second client beside the page. In the first
 * test the steps build on one another: the notes drawn first are dragged, undone, redone, moved
 * and deleted, and the drum track that the agent adds during the drag later holds the dense clip.
 * The other tests start afresh and turn on timing or bad input: notes that arrive late, a damaged
 * file, and an engine that is frozen while tracks are chosen.
 */
import type { NoteRow, ProjectSnapshot } from '@lumivane/core/music';
import { expect, it } from 'vitest';
import { askEngine, askForPort, createSandbox, musicEngineOf, openBeside, startMusic, step } from '../harness/index.ts';

it('writes and edits a melody with the pointer, while an agent edits the same song', async () => {
  await using app = await startMusic();
  const { page } = app;
  await step('draws a clip', async () => {
    await page.getByRole('button', { name: '加轨道' }).click();
    await page.getByRole('menuitem', { name: '贝斯' }).click();
    await page.getByText('先在轨道上画一个片段').waitFor();
    const lanes = (await page.locator('.mu-lanes').boundingBox())!;
    await page.mouse.move(lanes.x + 10, lanes.y + 30);
    await page.mouse.down();
    await page.mouse.move(lanes.x + lanes.width / 2, lanes.y + 30, { steps: 5 });
    await page.mouse.up();
    await page.getByText('先在轨道上画一个片段').waitFor({ state: 'detached' });
  });

  const { other, project } = await openBeside(app);
  // Each call asks the engine for a new snapshot, so polling it sees edits by the page and by the
  // agent alike.
  const tables = async () => (await askEngine<ProjectSnapshot>(other, 'project.snapshot', { project })).tables;
  const notes = async (): Promise<NoteRow[]> => {
    const rows = Object.values((await tables()).notes);
    // Sorted by place in the song, so that index 0 is the earliest note, whatever order the table
    // has. The steps below rely on this when they compare pitches by index.
    return rows.sort((a, b) => a.bar - b.bar || a.onsetTickInBar - b.onsetTickInBar);
  };
  const pitches = async () => (await notes()).map(({ midiPitch = 0 }) => midiPitch);
  const asAgent = (...commands: object[]) =>
    askEngine(other, 'project.transact', { project, commands, actor: 'agent:t1', label: 'AI' });

  const area = (await page.locator('.mu-roll-notes').boundingBox())!;
  // The three clicks fall at x offsets 90, 210 and 330 and y offsets 90, 65 and 40. Each is
  // further right and higher up, which is why the pitches read in song order must rise.
  const places = [0, 1, 2].map((at) => ({ x: area.x + 90 + at * 120, y: area.y + 90 - at * 25 }));
  await step('draws notes', async () => {
    await page.getByRole('button', { name: '铅笔' }).click();
    for (const { x, y } of places) await page.mouse.click(x, y);
    await expect.poll(notes).toHaveLength(3);
  });
  const melody = await pitches();
  expect(melody[0]! < melody[1]! && melody[1]! < melody[2]!).toBe(true);

  await step('drags notes while the agent deletes one', async () => {
    // Two notes are under way when the agent takes one of them away and adds drums.
    await page.getByRole('button', { name: '指针' }).click();
    await page.mouse.click(places[0]!.x, places[0]!.y);
    await page.keyboard.down('Shift');
    await page.mouse.click(places[1]!.x, places[1]!.y);
    await page.keyboard.up('Shift');
    await page.getByText('选中 2 个音符').waitFor();
    await page.mouse.move(places[1]!.x, places[1]!.y);
    await page.mouse.down();
    // A short first move gets the drag under way. The button stays down until after the agent's
    // edit, so that edit lands in the middle of the gesture.
    await page.mouse.move(places[1]!.x, places[1]!.y - 10, { steps: 3 });
    // The earliest note is one of the two being dragged, so the drag loses part of what it holds.
    const [first] = await notes();
    await asAgent(
      { cmd: 'deleteNotes', noteIds: [first!.id] },
      { cmd: 'addTrack', track: { id: 'drums', name: '鼓', kind: 'instrument' } },
    );
    // The new track showing up proves that the agent's transaction has reached the page. Without
    // this wait the drag could end before the page knew of the deletion.
    await page.getByRole('option', { name: /^鼓/ }).waitFor();
    await page.mouse.move(places[1]!.x, places[1]!.y - 40, { steps: 3 });
    await page.mouse.up();
    // With the first note gone, index 0 is the former second note. It passes only once it lies
    // above its old pitch, melody[1]; the deleted note, had it stayed, would be lower.
    await expect.poll(async () => (await pitches())[0]).toBeGreaterThan(melody[1]!);
  });
  const moved = await pitches();
  expect(moved).toHaveLength(2);

  await step('undoes and redoes', async () => {
    await page.keyboard.press('Control+z');
    // Undo takes back the person's drag but not the agent's deletion: from pitches [a, b, c] the
    // result is [b, c], not all three.
    await expect.poll(pitches).toEqual(melody.slice(1));
    await page.keyboard.press('Control+Shift+z');
    await expect.poll(pitches).toEqual(moved);
  });

  await step('moves and deletes all notes', async () => {
    // The clip is selected too, but the notes have the keyboard.
    await page.keyboard.press('Control+a');
    await page.keyboard.press('Shift+ArrowUp');
    // Shift with the arrow moves by an octave, so a note at 60 would go to 72.
    await expect.poll(pitches).toEqual(moved.map((pitch) => pitch + 12));
    await page.keyboard.press('Backspace');
    await expect.poll(pitches).toEqual([]);
    // With no notes left, one more Backspace must not fall through to the selected clip, so the
    // clip table still has its one row.
    await page.keyboard.press('Backspace');
    expect(Object.keys((await tables()).clips)).toHaveLength(1);
  });

  await step('looks at hundreds of notes', async () => {
    // Hundreds of notes are drawn in a simpler way, but each still stands apart from the next.
    const sixteenths = Array.from({ length: 48 }, (_, note) => ({
      onsetTickInBar: Math.floor(note / 3) * 240,
      durationTicks: 240,
      midiPitch: 60 + (note % 3),
    }));
    // Eight bars of 48 make 384 notes, enough to pass the threshold of 300 below.
    const bars = Array.from({ length: 8 }, (_, bar) => ({ barNumber: bar + 1, notes: sixteenths }));
    await asAgent({ cmd: 'writeBarClip', trackId: 'drums', startBar: 1, endBar: 8, bars });
    await page.getByRole('option', { name: /^鼓/ }).click();
    // Gives the number of notes that run into the one before. With too few notes it gives a text
    // instead, so that the poll for 0 can't pass on an empty or half-drawn roll.
    const merged = () =>
      page.locator('.mu-roll-body').evaluate((roll) => {
        const { describe } = roll as HTMLElement & {
          describe(): { rect: { x: number; y: number; w: number; h: number } }[];
        };
        const canvas = roll.querySelector<HTMLCanvasElement>('canvas[aria-label="音符"]')!;
        const context = canvas.getContext('2d')!;
        // The rects are in CSS pixels while getImageData counts the canvas's own pixels, so
        // positions are scaled by this ratio.
        const density = canvas.width / canvas.clientWidth;
        // Notes at the edges are left out, since the pixel before them may lie outside the canvas.
        const notes = describe().filter(({ rect }) => rect.x > 2 && rect.x < canvas.clientWidth - 2);
        // Just before each note begins, there is a gap.
        const isJoined = ({ x, y, h }: { x: number; y: number; h: number }) => {
          // Samples one pixel at half the note's height, just left of its start. For x = 50.4 and
          // a density of 2 it reads column 98.
          const { data } = context.getImageData((Math.round(x) - 1) * density, (y + h / 2) * density, 1, 1);
          return data[3]! > 200;
        };
        return notes.length > 300 ? notes.filter(({ rect }) => isJoined(rect)).length : 'too few notes';
      });
    await expect.poll(merged, { timeout: 10_000 }).toBe(0);
  });
});

/** One low note, as a file of ours holds it. */
const bass = `{
"format": "tessik-project",
"version": 1,
"tables": {
"project": {
"_": {"metadata":{"title":"Bass"},"timelineMap":{"totalBars":4},"trackOrder":["b"]}
},
"tracks": {
"b": {"id":"b","name":"Bass","kind":"instrument"}
},
"clips": {
"c": {"id":"c","trackId":"b","startBar":1,"endBar":2}
},
"notes": {
"n": {"id":"n","clipId":"c","bar":1,"onsetTickInBar":0,"durationTicks":960,"midiPitch":24,"velocity":100}
},
"audioClips": {
}
}
}
`;

it('scrolls to the notes of a song that opens, also when they come long after its clips', async () => {
  const sandbox = createSandbox();
  sandbox.write({ 'Bass.tessik.json': bass });
  await using app = await startMusic({ song: false, sandbox, answers: [[sandbox.path('Bass.tessik.json')]] });
  const { page } = app;
  // Has to be in place before the song is opened. It shadows dispatchEvent for ports alone;
  // messages that carry packed notes are held for a second, while all others go through at once.
  await page.evaluate(() => {
    const hear = EventTarget.prototype.dispatchEvent;
    MessagePort.prototype.dispatchEvent = function (event) {
      const isNotes = event instanceof MessageEvent && event.data.result?.packed?.notes.length > 0;
      if (isNotes) setTimeout(() => hear.call(this, event), 1000);
      return isNotes || hear.call(this, event);
    };
  });
  await page.getByRole('button', { name: '打开工程…' }).click();
  const roll = page.locator('.mu-roll-notes');
  await page.locator('.mu-lanes[data-painted]').waitFor();
  // The lanes are painted while the notes are still held back, so there must be no roll yet. This
  // shows that the delay took effect.
  expect(await roll.count()).toBe(0);
  await roll.waitFor();
  const { height } = (await roll.boundingBox())!;
  type Roll = HTMLElement & { describe(): { rect: { y: number } }[] };
  const tops = () =>
    page.locator('.mu-roll-body').evaluate((body) => (body as Roll).describe().map(({ rect }) => rect.y));
  // The song has a single note, so exactly one rect is expected.
  await expect.poll(tops).toEqual([expect.any(Number)]);
  const [top] = await tops();
  // Pitch 24 is far down the keyboard. Its top edge lies within the visible height only if the
  // roll scrolled to it after the late arrival.
  expect(top).toBeGreaterThan(0);
  expect(top).toBeLessThan(height);
});

it('says of a song whose notes are damaged that it can’t be read, and does not open it again by itself', async () => {
  const sandbox = createSandbox();
  // The doubled brace breaks the JSON inside the notes table, while everything before it stays
  // well formed.
  sandbox.write({ 'Bass.tessik.json': bass.replace('"n": {', '"n": {{') });
  await using app = await startMusic({ song: false, sandbox, answers: [[sandbox.path('Bass.tessik.json')]] });
  const { page } = app;
  await page.getByRole('button', { name: '打开工程…' }).click();
  await page.getByText('这不是能读的音乐工程').first().waitFor();
  await page.getByRole('button', { name: '打开工程…' }).waitFor();
  // The message for a file that was renamed, moved or deleted would be the wrong one here, as the
  // file is still in its place.
  expect(await page.getByText('改了名、搬走了或者删掉了').count()).toBe(0);
  expect(await page.evaluate(() => localStorage.getItem('kq:music-project') ?? '')).not.toContain('Bass');
});

it('goes on showing a track when the names of a kit come after another was chosen', async () => {
  await using app = await startMusic();
  const { page } = app;
  for (const name of ['鼓', '钢琴']) {
    await page.getByRole('button', { name: '加轨道', exact: true }).click();
    await page.getByRole('menuitem', { name, exact: true }).click();
    await page.getByRole('option', { name: new RegExp(`^${name}`) }).waitFor();
  }
  // The port is fetched while the engine still runs; the ping at the end needs it.
  await askForPort(page);
  await page.waitForFunction(() => window.enginePorts.length > 0);
  const engine = musicEngineOf(app.process.pid!);
  // A stopped process stays alive but answers nothing, so whatever the page asks for the drum
  // track is still open when the piano is chosen.
  process.kill(engine, 'SIGSTOP');
  for (const name of ['鼓', '钢琴']) {
    await page.getByRole('option', { name: new RegExp(`^${name}`) }).click({ position: { x: 20, y: 10 } });
    await page.locator('.mu-roll-corner', { hasText: name }).waitFor();
  }
  process.kill(engine, 'SIGCONT');
  // Once this is answered the engine is running again. The short wait after it gives the page time
  // to take in the late answers.
  await askEngine(page, 'host.ping');
  await page.waitForTimeout(300);
  const height = await page
    .locator('.mu-roll-body')
    .evaluate((roll) => (roll as unknown as { debug(): { height: number } }).debug().height);
  expect(height).toBeGreaterThan(0);
});
