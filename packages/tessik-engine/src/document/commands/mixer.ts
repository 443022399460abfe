/*
 * Changes the mixer: strips with their inserts and sends, buses, and the state shared by the whole
 * mixer, such as folders and groups. Commands for strips stand in mixerCommands; the rest go
 * through the single command `mixer`, whose `op` picks an entry of `operations`. Strip rows are
 * changed through the edit, shared state through setMixer. Strips can be grouped, so setting a
 * strip or arming it reaches the others of its group unless told otherwise. Changes to inserts
 * also go through withoutRecord where they may break up a reverb's block.
 */
import {
  followed,
  groupedWith,
  type Insert,
  MASTER,
  type MixerCommand,
  type MixerOperation,
  type MixerState,
  REFUSALS,
  type StripRow,
} from '@lumivane/core/music';
import Type from 'typebox';
import { refusal } from '../../engine/index.ts';
import { type Commands, type Edit, withFields, withoutNulls } from '../edit.ts';
import {
  any,
  each,
  effectNode,
  erasable,
  flag,
  id,
  insertId,
  levelDb,
  list,
  meterKind,
  oneOf,
  optional,
  output,
  pan,
  path,
  record,
  sidechain,
  tap,
  text,
} from '../schemas.ts';
import { mixerOf, removeLanes, removeSend, removeStrip, setExtras, setMixer, setSendPan } from '../strips.ts';
import { refuseOnVocal } from './tracks.ts';

const stripIndex = Type.Integer({ minimum: 0, maximum: 1000 });

/** A strip and, unless it goes alone, the others of its group. */
function grouped(edit: Edit, stripId: string, ungrouped: boolean | undefined): string[] {
  const others = ungrouped ? [] : groupedWith(mixerOf(edit), stripId);
  // The strip asked for comes first, which setStrip relies on to split it from the others. Members
  // without a strip row are left out.
  return [stripId, ...others.filter((other) => edit.store.get('strips', other))];
}

/**
 * Returns the very object from the strip's list, so callers can find it again by `===`.
 */
function insertOf(strip: StripRow, wanted: string): Insert {
  const insert = strip.inserts?.find((one) => one.id === wanted);
  if (insert) return insert;
  const where = `track:${strip.id}`;
  throw refusal(REFUSALS.notFound, `效果不存在：${wanted}`, `There is no such insert: ${wanted}`, where);
}

/**
 * An empty list is passed as null, which is why readers fall back to an empty list.
 */
const setInserts = (edit: Edit, stripId: string, inserts: Insert[]) =>
  edit.update('strips', stripId, { inserts: inserts.length > 0 ? inserts : null });

function needBus(edit: Edit, busId: string): void {
  const { kind } = edit.need('strips', busId);
  // These are the two kinds addBus makes.
  if (kind === 'aux' || kind === 'folder') return;
  throw refusal(REFUSALS.badRequest, `这不是总线：${busId}`, `This is no bus: ${busId}`, `track:${busId}`);
}

function notMaster(stripId: string): void {
  if (stripId === MASTER)
    throw refusal(REFUSALS.badRequest, '主输出不能这样改', 'The master cannot be changed like this');
}

/**
 * Ties each op's name to its own fields and run, so an op added to MixerOperation without an entry
 * here doesn't compile.
 */
type Operations = {
  [O in MixerOperation['op']]: {
    fields: Record<string, Type.TSchema>;
    run(edit: Edit, operation: Extract<MixerOperation, { op: O }>): void;
  };
};

const operations: Operations = {
  setRecordArm: {
    fields: { stripId: id, on: flag, ungrouped: optional(flag) },
    run(edit, { stripId, on, ungrouped }) {
      // Arming asks this of the strip named. Others of the group that are vocal, or have no track,
      // are passed over below instead of refused.
      if (on) refuseOnVocal(edit.need('tracks', stripId));
      for (const member of grouped(edit, stripId, ungrouped)) {
        const track = edit.store.get('tracks', member);
        if (!track || track.kind === 'vocal') continue;
        // Starts from the track's present settings, so what else is in `record` stays.
        edit.update('tracks', member, { record: withFields(track.record ?? {}, { armed: on }) });
      }
    },
  },

  setFolder: {
    fields: {
      id,
      name: optional(text),
      parent: erasable(id),
      collapsed: optional(flag),
      members: optional(list(id)),
    },
    run(edit, { op: _, id: folderId, ...fields }) {
      const { folders = {} } = mixerOf(edit);
      for (const member of fields.members ?? []) edit.need('strips', member);
      // A new folder is called by its id until a name is given.
      const known = folders[folderId] ?? { id: folderId, name: folderId, members: [] };
      const next = { ...folders, [folderId]: withFields(known, fields) };
      // Walks up from the folder as it would be after the change. If A lies in B and B is now put
      // into A, the walk goes from A to B and is refused. An unknown parent ends it.
      for (let above = next[folderId].parent; above !== undefined; above = next[above]?.parent)
        if (above === folderId)
          throw refusal(REFUSALS.badRequest, '文件夹不能放进自己里面', 'A folder cannot lie within itself');
      setMixer(edit, { folders: next });
    },
  },

  removeFolder: {
    fields: { id },
    run(edit, { id: folderId }) {
      const { folders = {} } = mixerOf(edit);
      const gone = folders[folderId];
      if (!gone) throw refusal(REFUSALS.notFound, `文件夹不存在：${folderId}`, `There is no such folder: ${folderId}`);
      const others = Object.values(folders)
        .filter((folder) => folder !== gone)
        .map((folder) => [
          folder.id,
          folder.parent === folderId ? withFields(folder, { parent: gone.parent }) : folder,
        ]);
      setMixer(edit, { folders: Object.fromEntries(others) });
    },
  },

  setGroup: {
    fields: { id, members: list(id) },
    run(edit, { id: groupId, members }) {
      for (const member of members) edit.need('strips', member);
      // A strip is in one group at most, so the members named are taken out of the others first.
      // With g1 of a, b, c and g2 of d, e, setting g2 to c, d leaves g1 with a, b.
      const taken = new Set(members);
      const groups: NonNullable<MixerState['groups']> = {};
      for (const [key, group] of Object.entries(mixerOf(edit).groups ?? {})) {
        const rest = group.members.filter((member) => !taken.has(member));
        // A group left with a single strip is dropped.
        if (key !== groupId && rest.length > 1) groups[key] = { members: rest };
      }
      // Fewer than two different members dissolve the group, so an empty list is the way to remove
      // it.
      if (taken.size > 1) groups[groupId] = { members: [...taken] };
      setMixer(edit, { groups });
    },
  },

  setMeter: {
    fields: { stripId: optional(id), kind: Type.Union([meterKind, Type.Null()]) },
    run(edit, { stripId, kind }) {
      // Without a strip, this sets the meter for the whole mixer.
      if (stripId === undefined) setMixer(edit, { defaultMeter: kind });
      else setExtras(edit, stripId, { meter: kind });
    },
  },

  setFrozen: {
    fields: { stripId: id, path: Type.Union([path, Type.Null()]) },
    run(edit, { stripId, path: file }) {
      // A strip shares its id with its track, so this holds back strips that have none, such as
      // buses.
      edit.need('tracks', stripId);
      // The mark and the path are set and cleared together.
      setExtras(edit, stripId, { frozen: file ? true : null, frozenPath: file });
    },
  },

  setAutomationMode: {
    fields: { stripId: id, mode: oneOf('off', 'read') },
    run(edit, { stripId, mode }) {
      setExtras(edit, stripId, { automation: mode });
    },
  },

  setAutomationFollowsClips: {
    fields: { on: flag },
    run(edit, { on }) {
      // The clip commands read this before they carry automation; until it is set to false, it
      // counts as on.
      setMixer(edit, { automationFollowsClips: on });
    },
  },
};

export const mixerCommands: Commands<MixerCommand['cmd']> = {
  setStrip: {
    fields: {
      stripId: id,
      ungrouped: optional(flag),
      name: erasable(text),
      faderDb: optional(levelDb),
      ...each({ pan, mute: flag, solo: flag, output }, erasable),
    },
    run(edit, { cmd: _, stripId, ungrouped, ...fields }) {
      const strip = edit.need('strips', stripId);
      if (fields.output) notMaster(stripId);
      // The second test is for null, which erases the output and is an object to typeof as well.
      if (typeof fields.output === 'object' && fields.output) needBus(edit, fields.output.bus);
      const [, ...others] = grouped(edit, stripId, ungrouped);
      edit.put('strips', withFields(strip, fields));
      // Gets the strip as read before the put, so that followed can compare the old values with
      // the new fields.
      for (const other of others) edit.update('strips', other, followed(edit.need('strips', other), strip, fields));
    },
  },

  addInsert: {
    fields: {
      stripId: id,
      insert: record({
        id: optional(insertId),
        node: effectNode,
        record: optional(any),
        bypass: optional(flag),
        sidechain: optional(sidechain),
      }),
      index: optional(stripIndex),
    },
    run(edit, { stripId, insert, index }) {
      const strip = edit.need('strips', stripId);
      const { inserts = [] } = strip;
      if (insert.sidechain) edit.need('strips', insert.sidechain.strip);
      // An insert without an id passes, as no insert matches undefined, and gets one below.
      if (inserts.some((one) => one.id === insert.id))
        throw refusal(REFUSALS.badRequest, `效果的编号已经有了：${insert.id}`, `This insert id is taken: ${insert.id}`);
      const added = withoutNulls({ ...insert, id: insert.id ?? edit.insertId(inserts) });
      // An index past the end puts the insert last.
      const next = inserts.toSpliced(index ?? inserts.length, 0, added);
      // An insert that brings its own record is left with it. One without may have landed inside a
      // block and so changed it.
      setInserts(edit, stripId, added.record ? next : withoutRecord(next, added));
    },
  },

  updateInsert: {
    fields: {
      stripId: id,
      insertId,
      node: optional(effectNode),
      ...each({ record: any, bypass: flag, sidechain }, erasable),
    },
    run(edit, { cmd: _, stripId, insertId: wanted, ...fields }) {
      const strip = edit.need('strips', stripId);
      const insert = insertOf(strip, wanted);
      if (fields.sidechain) edit.need('strips', fields.sidechain.strip);
      const next = withoutNulls(withFields(insert, fields));
      const inserts = (strip.inserts ?? []).map((one) => (one === insert ? next : one));
      // A new node without a new record counts as an edit by hand; changing just the bypass or the
      // sidechain leaves the records be.
      setInserts(edit, stripId, fields.node && !fields.record ? withoutRecord(inserts, next) : inserts);
    },
  },

  removeInsert: {
    fields: { stripId: id, insertId },
    run(edit, { stripId, insertId: wanted }) {
      const strip = edit.need('strips', stripId);
      const insert = insertOf(strip, wanted);
      // The block has to be looked for while the insert is still in its place. Filtering goes by
      // id, because withoutRecord may have swapped the object for a new one.
      const inserts = withoutRecord(strip.inserts ?? [], insert).filter((one) => one.id !== wanted);
      setInserts(edit, stripId, inserts);
      // Lanes that automate this insert would have lost their target.
      removeLanes(edit, stripId, (target) => 'insertId' in target && target.insertId === wanted);
    },
  },

  moveInsert: {
    fields: { stripId: id, insertId, index: stripIndex },
    run(edit, { stripId, insertId: wanted, index }) {
      const strip = edit.need('strips', stripId);
      const insert = insertOf(strip, wanted);
      const others = (strip.inserts ?? []).filter((one) => one !== insert);
      // The index counts without the insert that moves: in a, b, c, moving a to 1 gives b, a, c.
      setInserts(edit, stripId, others.toSpliced(index, 0, insert));
    },
  },

  setSend: {
    fields: {
      stripId: id,
      bus: id,
      levelDb: optional(levelDb),
      pan: erasable(pan),
      mute: optional(flag),
      tap: optional(tap),
    },
    run(edit, { cmd: _, stripId, bus, pan: place, ...fields }) {
      notMaster(stripId);
      const { sends = [] } = edit.need('strips', stripId);
      needBus(edit, bus);
      const known = sends.find((send) => send.bus === bus);
      // A strip has one send per bus, so the bus also serves as the send's id. A new send starts
      // at 0 dB unless a level is given.
      const send = withFields(known ?? { id: bus, bus, levelDb: 0 }, fields);
      edit.update('strips', stripId, {
        sends: known ? sends.map((one) => (one === known ? send : one)) : [...sends, send],
      });
      // Comes after the update, so that a new send is already on the strip. A null goes on to
      // setSendPan, while a missing pan changes nothing.
      if (place !== undefined) setSendPan(edit, stripId, bus, place);
    },
  },

  removeSend: {
    fields: { stripId: id, bus: id },
    run(edit, { stripId, bus }) {
      const strip = edit.need('strips', stripId);
      if (!strip.sends?.some((send) => send.bus === bus))
        throw refusal(REFUSALS.notFound, `没有到这条总线的发送：${bus}`, `There is no send to this bus: ${bus}`);
      // This is the function from strips.ts; the method's own name isn't in scope here.
      removeSend(edit, strip, bus);
    },
  },

  addBus: {
    fields: { id: optional(id), name: text, kind: oneOf('send', 'group', 'reverb') },
    run(edit, { id: wanted, name, kind }) {
      const stripId = edit.freeId('strips', wanted);
      const inserts: Insert[] = [{ id: 'reverb', node: { type: 'reverb', seconds: 2, damping: 0.5, mix: 1 } }];
      // A group becomes a folder strip, while sends and reverbs become aux strips, the latter with
      // the insert above. A blank name falls back to the id.
      edit.put('strips', {
        id: stripId,
        kind: kind === 'group' ? 'folder' : 'aux',
        name: name.trim() || stripId,
        faderDb: 0,
        ...(kind === 'reverb' && { inserts }),
      });
    },
  },

  removeBus: {
    fields: { stripId: id },
    run(edit, { stripId }) {
      // Keeps this command to aux and folder strips, so a track's strip can't be removed through
      // it.
      needBus(edit, stripId);
      removeStrip(edit, stripId);
    },
  },

  mixer: {
    fields: {
      op: Type.Union(
        Object.entries(operations).map(([name, { fields }]) => record({ op: Type.Literal(name), ...fields })),
      ),
    },
    run(edit, { op }) {
      operations[op.op].run(edit, op as never);
    },
  },
};

const isReverb = ({ node }: Insert) =>
  node.type === 'reverb' || (node.type === 'custom' && node.kind === 'hal.convolutionReverb');
/**
 * The nodes that may stand before a reverb and still belong to its block.
 */
const leadsIn = ({ node }: Insert) =>
  node.type === 'delay' || (node.type === 'filter' && (node.kind === 'highPass' || node.kind === 'lowPass'));

/** Once a node of a reverb's block is edited by hand, what the tool noted about the block no longer holds. */
function withoutRecord(inserts: Insert[], edited: Insert): Insert[] {
  const at = inserts.findIndex((insert) => insert.id === edited.id);
  const end = inserts.findIndex((insert, index) => index >= at && isReverb(insert));
  // The block holds if just lead-in nodes lie from the edited insert up to the next reverb. For
  // the reverb itself the slice is empty, and that passes too.
  const isBlock = end >= 0 && inserts.slice(at, end).every(leadsIn);
  let start = isBlock ? end : at;
  // Reaches back to the block's first node. In gain, delay, high-pass, reverb, editing the
  // high-pass clears the records from the delay to the reverb; editing the gain clears just its
  // own.
  while (isBlock && start > 0 && leadsIn(inserts[start - 1])) start--;
  const last = isBlock ? end : at;
  return inserts.map((insert, index) =>
    insert.record && start <= index && index <= last ? withFields(insert, { record: null }) : insert,
  );
}
