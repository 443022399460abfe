/*
 * Carries out the commands on tracks, and removes audio clips for song.ts as well. A track is
 * spread over its own row, a strip with the same id and a place in the project's trackOrder;
 * adding and removing keep the three in step. Clips and notes hang below the track and are taken
 * away with it.
 */
import { REFUSALS, soundOfRole, type TrackCommand, type TrackRow } from '@lumivane/core/music';
import { refusal } from '../../engine/index.ts';
import { type Commands, type Edit, withFields, withoutNulls } from '../edit.ts';
import { each, erasable, id, optional, record, trackFields, trackRecord } from '../schemas.ts';
import { removeStrip } from '../strips.ts';

/**
 * Gives a new list and leaves the old one as it is: c before b in [a, b] makes [a, c, b]. The
 * need() matters, since indexOf would give -1 for an unknown id and toSpliced would then insert
 * before the last track.
 */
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
      // Colors go round by the number of tracks: the first gets 0, the twelfth 11, the thirteenth
      // 0 again.
      const colorSlot = trackOrder.length % 12;
      // A name of nothing but spaces trims to an empty string, which || passes over in favor of
      // the role, then the id.
      const name = track.name?.trim() || track.role || trackId;
      const given = withoutNulls({ ...track, name, id: trackId });
      const instrument = track.kind === 'instrument' ? soundOfRole(track.role ?? name) : undefined;
      const usual = { id: trackId, name, kind: track.kind, colorSlot, ...(instrument && { instrument }) };
      // Given fields win over the usual ones. They went through withoutNulls first, because a null
      // would make withFields delete a default such as voicing.
      edit.put('tracks', withFields({ ...usual, voicing }, given));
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
        // Notes are found by the id of their clip, so they go before it does.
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
        // The table that the present kind fills: note clips if the track is to become audio, audio
        // clips if it is audio now. Between two kinds that are not audio, clips are no hindrance.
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
      // The track is missing from `others`, so placing it before itself would go astray: a before
      // a in [a, b, c] would give [b, a, c].
      if (before === trackId) return;
      const others = edit.store.project.trackOrder.filter((one) => one !== trackId);
      edit.setProject({ trackOrder: insertBefore(edit, others, trackId, before) });
    },
  },

  setTrackRecord: {
    fields: { trackId: id, ...each(trackRecord, erasable) },
    run(edit, { cmd: _, trackId, ...fields }) {
      const track = edit.need('tracks', trackId);
      // Arming alone is refused on a vocal track; its other record fields can still be set.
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
