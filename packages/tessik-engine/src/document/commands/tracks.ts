import { type AutomationTarget, REFUSALS, type TrackCommand, type TrackRow } from '@lumivane/core/music';
import { refusal } from '../../engine/index.ts';
import { type Commands, type Edit, withFields, withoutNulls } from '../edit.ts';
import { each, erasable, id, optional, record, trackFields, trackRecord } from '../schemas.ts';

/** A lane goes with what it moves. */
export function removeLanes(edit: Edit, owner: string, matches: (target: AutomationTarget) => boolean): void {
  for (const lane of edit.store.rowsOf('lanes', owner)) {
    if (!matches(lane.target)) continue;
    for (const point of edit.store.rowsOf('controlPoints', lane.id)) edit.store.remove('controlPoints', point.id);
    edit.store.remove('lanes', lane.id);
  }
}

/** Takes a strip out of everything that names it. */
export function removeStrip(edit: Edit, stripId: string): void {
  const { store } = edit;
  removeLanes(edit, stripId, () => true);
  store.remove('strips', stripId);
  for (const strip of Object.values(store.tables.strips)) {
    const inserts = strip.inserts?.map((insert) =>
      insert.sidechain?.strip === stripId ? withFields(insert, { sidechain: null }) : insert,
    );
    const sends = strip.sends?.filter((send) => send.bus !== stripId);
    const output = typeof strip.output === 'object' && strip.output.bus === stripId ? null : strip.output;
    const changed =
      output === null ||
      sends?.length !== strip.sends?.length ||
      inserts?.some((insert, index) => insert !== strip.inserts?.[index]);
    if (changed) edit.update('strips', strip.id, { inserts, sends, output });
    removeLanes(edit, strip.id, (target) => 'bus' in target && target.bus === stripId);
  }
  const { mixer } = store.project;
  if (!mixer) return;
  const without = (members: string[]) => members.filter((member) => member !== stripId);
  const strips = Object.entries(mixer.strips ?? {})
    .filter(([key]) => key !== stripId)
    .map(([key, extras]) => {
      if (!extras.sends?.[stripId]) return [key, extras];
      return [key, { ...extras, sends: withFields(extras.sends, { [stripId]: null }) }];
    });
  const folders = Object.entries(mixer.folders ?? {}).map(([key, folder]) => [
    key,
    { ...folder, members: without(folder.members) },
  ]);
  const groups = Object.entries(mixer.groups ?? {})
    .map(([key, group]) => [key, { members: without(group.members) }] as const)
    .filter(([, { members }]) => members.length > 1);
  edit.setProject({
    mixer: {
      ...mixer,
      ...(mixer.strips && { strips: Object.fromEntries(strips) }),
      ...(mixer.folders && { folders: Object.fromEntries(folders) }),
      ...(mixer.groups && { groups: Object.fromEntries(groups) }),
    },
  });
}

function insertBefore(edit: Edit, order: string[], trackId: string, before: string | undefined): string[] {
  if (before === undefined) return [...order, trackId];
  edit.need('tracks', before);
  return order.toSpliced(order.indexOf(before), 0, trackId);
}

export const refuseOnVocal = (track: TrackRow): void => {
  if (track.kind === 'vocal')
    throw refusal(REFUSALS.badRequest, '人声轨不录音', 'Vocal tracks are not recorded', `track:${track.id}`);
};

export const trackCommands: Commands<TrackCommand['cmd']> = {
  addTrack: {
    fields: {
      track: record({
        id: optional(id),
        ...each({ ...trackFields, record: record(each(trackRecord, optional)) }, optional),
        kind: trackFields.kind,
      }),
      before: optional(id),
    },
    run(edit, { track, before }) {
      const { trackOrder } = edit.store.project;
      const trackId = edit.freeId('tracks', track.id);
      const voicing = track.kind === 'vocal' ? 'mono' : 'poly';
      const colorSlot = trackOrder.length % 12;
      const name = track.name?.trim() || track.role || trackId;
      const given = withoutNulls({ ...track, name, id: trackId });
      edit.put('tracks', withFields({ id: trackId, name, kind: track.kind, voicing, colorSlot }, given));
      edit.put('strips', { id: trackId, kind: 'track', faderDb: 0 });
      edit.setProject({ trackOrder: insertBefore(edit, trackOrder, trackId, before) });
    },
  },

  removeTrack: {
    fields: { trackId: id },
    run(edit, { trackId }) {
      const { store } = edit;
      edit.need('tracks', trackId);
      for (const clip of store.rowsOf('clips', trackId)) {
        for (const note of store.rowsOf('notes', clip.id)) store.remove('notes', note.id);
        store.remove('clips', clip.id);
      }
      for (const clip of store.rowsOf('audioClips', trackId)) removeAudioClip(edit, clip.id);
      removeStrip(edit, trackId);
      store.remove('tracks', trackId);
      edit.setProject({ trackOrder: store.project.trackOrder.filter((one) => one !== trackId) });
    },
  },

  updateTrack: {
    fields: {
      trackId: id,
      ...each(trackFields, erasable),
      name: optional(trackFields.name),
      kind: optional(trackFields.kind),
    },
    run(edit, { cmd: _, trackId, ...fields }) {
      const { kind } = edit.need('tracks', trackId);
      if (fields.kind && fields.kind !== kind) {
        const clips = fields.kind === 'audio' ? 'clips' : 'audioClips';
        if ((kind === 'audio' || fields.kind === 'audio') && edit.store.rowsOf(clips, trackId).length > 0)
          throw refusal(
            REFUSALS.badRequest,
            '这条轨上还有别种片段，换不了类型',
            'The track still holds clips of its present kind',
            `track:${trackId}`,
          );
      }
      edit.put('tracks', withoutNulls(withFields(edit.need('tracks', trackId), fields)));
    },
  },

  moveTrack: {
    fields: { trackId: id, before: optional(id) },
    run(edit, { trackId, before }) {
      edit.need('tracks', trackId);
      if (before === trackId) return;
      const others = edit.store.project.trackOrder.filter((one) => one !== trackId);
      edit.setProject({ trackOrder: insertBefore(edit, others, trackId, before) });
    },
  },

  setTrackRecord: {
    fields: { trackId: id, ...each(trackRecord, erasable) },
    run(edit, { cmd: _, trackId, ...fields }) {
      const track = edit.need('tracks', trackId);
      if (fields.armed) refuseOnVocal(track);
      edit.update('tracks', trackId, { record: withFields(track.record ?? {}, fields) });
    },
  },
};

/** A transition goes with its sound. */
export function removeAudioClip(edit: Edit, clipId: string): void {
  edit.store.remove('audioClips', clipId);
  for (const transition of Object.values(edit.store.tables.fxTransitions))
    if (transition.audioClipId === clipId) edit.store.remove('fxTransitions', transition.id);
}
