/*
 * Turns selected piano-roll notes into reusable motifs, plays them for a listen and writes them
 * into the song as clips. Notes become absolute ticks and are captured against the key of the bar
 * they start in; auditioning expands them again in the key at the playhead. Changes to the song go
 * through commitEdit, while the mirror is only read. The panel store knows which motif is selected
 * or playing, and a set of timers holds the sounds still to come, so stopping has to clear the
 * timers and the playing id together.
 */
import { newId } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import {
  type BarMap,
  barAt,
  barStartTick,
  buildBarMap,
  type CapturedNote,
  type Command,
  captureMotif,
  expandMotif,
  type MotifRow,
  type MotifTransform,
  motifKeyAt,
  PROJECT_ROW,
  type TrackRow,
} from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { create } from 'zustand';
import { useAppStore } from '../../frame/app/index.ts';
import { commitEdit } from '../edits/index.ts';
import { currentProject } from '../session/index.ts';
import { DRUMS, familyOf } from '../sounds/index.ts';
import { clamp, currentRoll, useArrangeView } from '../state/index.ts';

/** What a motif can be for. */
export const MOTIF_ROLES: Record<string, () => string> = {
  synth_lead: () => tx('合成主音'),
  bass_riff: () => tx('贝斯'),
  drum_groove: () => tx('鼓'),
  vocal_hook: () => tx('人声'),
};

interface MotifPanel {
  sel: string | null;
  playing: string | null;
}

export const useMotifPanel = create<MotifPanel>()(() => ({ sel: null, playing: null }));

/** Changes what is done to a motif when it is heard, and wherever it is placed next. */
export async function setChain({ transforms: _, ...motif }: MotifRow, chain: MotifTransform[]): Promise<void> {
  // An empty chain leaves the transforms field out, and since the old one was already stripped in
  // the parameters, that removes the chain.
  const changed = { ...motif, ...(chain.length > 0 && { transforms: chain }) };
  await commitEdit([{ cmd: 'setMotif', motif: changed, replace: true }], tx('改动机变换'));
}

function songOf({ mirror }: Pick<ProjectClient, 'mirror'>) {
  const row = mirror.getRow('project', PROJECT_ROW);
  return row && { row, map: buildBarMap(row.timelineMap, row.metadata.ppq) };
}

/** The notes that are selected in the piano roll. */
export function selectedNotes(project: ProjectClient): { notes: CapturedNote[]; bar: number } {
  const song = songOf(project);
  const notes = (currentRoll()?.selected() ?? []).flatMap((id) => {
    const note = project.mirror.getRow('notes', id);
    if (!note || note.midiPitch === undefined || !song) return [];
    // A note stores its tick within its bar, but capturing needs one time line: if bar 2 starts at
    // 3840, tick 480 in it becomes 4320.
    const start = barStartTick(song.map, note.bar) + note.onsetTickInBar;
    return [{ start, dur: note.durationTicks, pitch: note.midiPitch, vel: note.velocity }];
  });
  // Math.min gives Infinity when there are no notes, so the next line looks up a bar only if there
  // is at least one.
  const first = Math.min(...notes.map(({ start }) => start));
  return { notes, bar: song && notes.length > 0 ? barAt(song.map, first).bar : 1 };
}

/**
 * Stores the selected notes as a motif, read in the key of the bar where the earliest one starts,
 * and selects it in the panel. With nothing to capture it returns false and sends no edit.
 */
export async function registerMotif(
  project: ProjectClient,
  { id, role, replace }: { id: string; role: string; replace: boolean },
): Promise<boolean> {
  const { notes, bar } = selectedNotes(project);
  const content = captureMotif(notes, motifKeyAt({ role }, project.mirror.list('sections'), bar));
  if (!content) return false;
  const motif = { id, role, ...content };
  const done = await commitEdit([{ cmd: 'setMotif', motif, replace }], tx('注册动机'));
  if (done) useMotifPanel.setState({ sel: id });
  return done !== false;
}

const timers = new Set<ReturnType<typeof setTimeout>>();

export function stopAudition(): void {
  for (const timer of timers) clearTimeout(timer);
  timers.clear();
  useMotifPanel.setState({ playing: null });
}

function after(ms: number, run: () => void): void {
  const timer = setTimeout(() => {
    timers.delete(timer);
    run();
  }, ms);
  timers.add(timer);
}

/** The selected track if it can play the motif, else the first one that can. Drums take any if there is no kit. */
function auditionTrack({ mirror }: ProjectClient, { role }: MotifRow): string | undefined {
  const order = mirror.trackOrder();
  const { selTrack } = useArrangeView.getState();
  // The selected track goes first so that find prefers it; its second appearance in the order
  // changes nothing.
  const tracks = [selTrack, ...order].flatMap((id) => (id && mirror.getRow('tracks', id)) || []);
  const playing = tracks.filter(({ kind }) => kind === 'instrument');
  const isKit = ({ instrument }: TrackRow) => familyOf(instrument)?.id === 'drums';
  return (playing.find((track) => isKit(track) === (role === 'drum_groove')) ?? playing[0])?.id;
}

/** Plays a motif in the key at the playhead; asked for again, it stops. */
export function auditionMotif(motif: MotifRow): void {
  // Read before stopAudition sets it to null, or a second press on the same motif couldn't be told
  // from a first.
  const before = useMotifPanel.getState().playing;
  stopAudition();
  const project = currentProject();
  const track = project && auditionTrack(project, motif);
  const song = project && songOf(project);
  if (before === motif.id || !project) return;
  if (!track || !song) {
    useAppStore.getState().showToast(tx('先加一条乐器轨，才能试听'));
    return;
  }
  const { bar } = barAt(song.map, project.playhead.read().tick);
  const key = motifKeyAt(motif, project.mirror.list('sections'), bar);
  const notes = expandMotif(motif, motif.transforms ?? [], key, song.row.grooves);
  if (!notes) {
    useAppStore.getState().showToast(tx('这条变换链展开不出来'));
    return;
  }
  // Just the first tempo counts, wherever the playhead is. At 120 bpm and 960 ticks a quarter, a
  // tick lasts 60000 / 120 / 960, about 0.52 ms.
  const bpm = song.row.timelineMap.tempoAutomation[0]?.bpm ?? 120;
  const msPerTick = 60_000 / bpm / song.map.ppq;
  useMotifPanel.setState({ playing: motif.id });
  for (const { on, dur, pitch, vel } of notes) {
    if (pitch === null) continue;
    const durationMs = Math.max(40, Math.round(dur * msPerTick));
    after(on * msPerTick, () => {
      project.audition(track, pitch, { velocity: vel, durationMs }).catch(() => {});
    });
  }
  const end = Math.max(0, ...notes.map(({ on, dur }) => on + dur));
  // The last timer resets the playing state 120 ms after the latest note end. The 0 in the line
  // above keeps an empty list from giving minus infinity.
  after(end * msPerTick + 120, stopAudition);
}

/** The bars that a motif covers from a bar on, after its chain. The song grows with one that reaches past its end. */
export function barsOfMotif(
  motif: MotifRow,
  chain: readonly MotifTransform[],
  map: BarMap,
  wanted: number,
): { startBar: number; endBar: number } {
  const startBar = clamp(Math.round(wanted), 1, map.totalBars);
  // Only rhythmic_scale links change the length, and their factors multiply, so 2 and 0.5 cancel
  // out.
  const scale = chain.reduce((all, link) => (link.op === 'rhythmic_scale' ? all * link.factor : all), 1);
  const end = barStartTick(map, startBar) + Math.max(1, Math.round(motif.lengthTicks * scale));
  // The end tick is exclusive; without the minus 1, a motif of exactly one bar would count the
  // next bar too.
  return { startBar, endBar: barAt(map, end - 1).bar };
}

/**
 * What a new track is made of for each known role. A role that isn't listed gets a plain
 * polyphonic instrument track in motifTrack.
 */
const ROLES: Record<string, Partial<TrackRow> & Pick<TrackRow, 'kind'>> = {
  vocal_hook: { role: 'vocal', kind: 'vocal', voicing: 'mono', vocalBackend: 'utau' },
  bass_riff: {
    role: 'bass',
    kind: 'instrument',
    voicing: 'mono',
    instrument: { engine: 'synth', preset: 'Bass/Sub 808' },
  },
  synth_lead: {
    role: 'lead',
    kind: 'instrument',
    voicing: 'mono',
    instrument: { engine: 'synth', preset: 'Lead/Saw Stack' },
  },
  drum_groove: {
    role: 'drums',
    kind: 'instrument',
    voicing: 'poly',
    instrument: { engine: 'synth', program: 0, bank: DRUMS },
  },
};

/** The track that a motif gets when it is dropped below the others. */
export const motifTrack = ({ id, role = '' }: Pick<MotifRow, 'id' | 'role'>) => ({
  ...(ROLES[role] ?? { kind: 'instrument' as const, voicing: 'poly' as const }),
  id: `motif-${role || 'part'}-${newId().slice(0, 8)}`,
  name: id,
});

/**
 * Writes a motif as a clip and selects it. Null means that nothing was placed, or that no new clip
 * was found on the track afterwards.
 */
async function place(
  project: ProjectClient,
  motifId: string,
  wanted: number,
  target: { trackId: string; commands: Command[]; label: string },
): Promise<string | null> {
  const { mirror } = project;
  const motif = mirror.getRow('motifs', motifId);
  const song = songOf(project);
  if (!motif || !song) return null;
  const { trackId, commands, label } = target;
  const { transforms = [] } = motif;
  const bars = barsOfMotif(motif, transforms, song.map, wanted);
  const before = new Set(mirror.clipIdsOfTrack(trackId));
  // Only a clip with exactly the same first and last bar stops the placing; one that overlaps in
  // part does not.
  const taken = [...before].some((id) => {
    const clip = mirror.getRow('clips', id);
    return clip?.startBar === bars.startBar && clip.endBar === bars.endBar;
  });
  if (taken) {
    useAppStore.getState().showToast(tx('这里已经有同样范围的片段，放动机会覆盖它的音符'));
    return null;
  }
  const motifRef = { motifId, ...(transforms.length > 0 && { transforms }) };
  // The extra commands go first in the same edit, so a new track is added before the clip is
  // written to it.
  if (!(await commitEdit([...commands, { cmd: 'writeBarClip', trackId, ...bars, motifRef }], label))) return null;
  // The command names no clip id, so the new clip is found as the one that wasn't on the track
  // before.
  const clipId = mirror.clipIdsOfTrack(trackId).find((id) => !before.has(id)) ?? null;
  if (mirror.has('tracks', trackId))
    useArrangeView.setState({ selTrack: trackId, selClips: new Set(clipId === null ? [] : [clipId]) });
  return clipId;
}

export function placeMotifOnTrack(
  motifId: string,
  { trackId, startBar }: { trackId: string; startBar: number },
): Promise<string | null> {
  const project = currentProject();
  if (!project) return Promise.resolve(null);
  return place(project, motifId, startBar, { trackId, commands: [], label: tx('放置动机') });
}

export function placeMotifOnNewTrack(motifId: string, startBar: number): Promise<string | null> {
  const project = currentProject();
  const motif = project?.mirror.getRow('motifs', motifId);
  if (!project || !motif) return Promise.resolve(null);
  const track = motifTrack(motif);
  const commands: Command[] = [{ cmd: 'addTrack', track }];
  return place(project, motifId, startBar, { trackId: track.id, commands, label: tx('新建轨道并放置动机') });
}

/**
 * Playback stops before the edit, even if the deletion then fails; the selection is cleared only
 * once it went through.
 */
export async function deleteMotif(motifId: string): Promise<void> {
  stopAudition();
  if (!(await commitEdit([{ cmd: 'deleteMotif', motifId }], tx('删除动机')))) return;
  if (useMotifPanel.getState().sel === motifId) useMotifPanel.setState({ sel: null });
}
