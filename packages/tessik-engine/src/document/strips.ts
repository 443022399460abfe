/*
 * Edits strips and the mixer record in the project row, and clears away what refers to a strip or
 * bus that goes. The setters build on each other, from the pan of a send through the extras of a
 * strip to the whole mixer, and each level left empty becomes null so that it vanishes from the
 * song. Removal looks through lanes, inserts, sends, outputs, folders and groups, so that no
 * dangling name stays in them.
 */
import type { AutomationTarget, MixerState, StripRow } from '@lumivane/core/music';
import { type Edit, withFields } from './edit.ts';

type Changes<T> = { [F in keyof T]?: T[F] | null };
export type StripExtras = NonNullable<MixerState['strips']>[string];

/** A list or record without content is absent. */
const filled = <T extends object>(value: T): T | null => (Object.keys(value).length > 0 ? value : null);

export const mixerOf = (edit: Edit): MixerState => edit.store.project.mixer ?? {};

export function setMixer(edit: Edit, fields: Changes<MixerState>): void {
  const mixer = withFields(mixerOf(edit), fields);
  // Needs `withFields` to return a new object, since `mixerOf` may give the stored one and these
  // deletions would bypass the store.
  for (const field of ['strips', 'folders', 'groups'] as const)
    if (mixer[field] && !filled(mixer[field])) delete mixer[field];
  edit.setProject({ mixer: filled(mixer) });
}

export function setExtras(edit: Edit, stripId: string, fields: Changes<StripExtras>): void {
  edit.need('strips', stripId);
  const { strips = {} } = mixerOf(edit);
  const extras = withFields(strips[stripId] ?? {}, fields);
  setMixer(edit, { strips: withFields(strips, { [stripId]: filled(extras) }) });
}

export function setSendPan(edit: Edit, stripId: string, bus: string, pan: number | null): void {
  const { sends = {} } = mixerOf(edit).strips?.[stripId] ?? {};
  // Nothing to clear, so no edit is made.
  if (pan === null && !sends[bus]) return;
  // If this was the only pan, `next` is empty and `sends` becomes null. Extras without other
  // fields then go as well, and so may the whole mixer.
  const next = withFields(sends, { [bus]: pan === null ? null : { ...sends[bus], pan } });
  setExtras(edit, stripId, { sends: filled(next) });
}

/** A lane goes with what it moves. */
export function removeLanes(edit: Edit, owner: string, matches: (target: AutomationTarget) => boolean): void {
  // `rowsOf` returns its own array, so removing lanes inside the loop skips none.
  for (const lane of edit.store.rowsOf('lanes', owner)) {
    if (!matches(lane.target)) continue;
    for (const point of edit.store.rowsOf('controlPoints', lane.id)) edit.store.remove('controlPoints', point.id);
    edit.store.remove('lanes', lane.id);
  }
}

export function removeSend(edit: Edit, { id, sends = [] }: StripRow, bus: string): void {
  edit.update('strips', id, { sends: filled(sends.filter((send) => send.bus !== bus)) });
  setSendPan(edit, id, bus, null);
  removeLanes(edit, id, (target) => 'bus' in target && target.bus === bus);
}

/** Takes a strip out of everything that names it. What went through it goes to the master. */
export function removeStrip(edit: Edit, stripId: string): void {
  const { store } = edit;
  // Lanes are found by owner, and a track's strip bears the track's id, so lanes aimed at the
  // track itself go too.
  removeLanes(edit, stripId, () => true);
  store.remove('strips', stripId);
  for (const strip of Object.values(store.tables.strips)) {
    const { id, inserts = [], sends = [], output } = strip;
    // Tested first, so strips that don't listen to this one aren't touched by the edit.
    if (inserts.some((insert) => insert.sidechain?.strip === stripId)) {
      const deaf = inserts.map((insert) =>
        insert.sidechain?.strip === stripId ? withFields(insert, { sidechain: null }) : insert,
      );
      edit.update('strips', id, { inserts: deaf });
    }
    if (typeof output === 'object' && output.bus === stripId) edit.update('strips', id, { output: null });
    if (sends.some((send) => send.bus === stripId)) removeSend(edit, edit.need('strips', id), stripId);
  }
  const { strips = {}, folders = {}, groups = {} } = mixerOf(edit);
  const without = (members: readonly string[]) => members.filter((member) => member !== stripId);
  // A group needs two members: [a, b] without a would leave b alone, so the group goes. A folder
  // stays even when it is empty.
  const isGroup = ([, { members }]: [string, { members: string[] }]) => members.length > 1;
  setMixer(edit, {
    strips: withFields(strips, { [stripId]: null }),
    folders: mapValues(folders, (folder) => ({ ...folder, members: without(folder.members) })),
    groups: Object.fromEntries(
      Object.entries(mapValues(groups, (group) => ({ members: without(group.members) }))).filter(isGroup),
    ),
  });
}

const mapValues = <T>(record: Record<string, T>, change: (value: T) => T): Record<string, T> =>
  Object.fromEntries(Object.entries(record).map(([key, value]) => [key, change(value)]));
