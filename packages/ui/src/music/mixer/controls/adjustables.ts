/*
 * Makes the handles for a strip's level and pan, for the level and pan of a send, and for a number
 * of an effect. Each one describes its value to `valueHandle`: `show` puts a changed row into the
 * preview, `hear` passes the value to the engine, and `commands` gives what is stored when the
 * gesture ends. Changed rows are built from `getBaseRow` on each move. A failed `previewStrip` is
 * ignored, so it does not break off the drag.
 */
import { tx } from '@lumivane/core/i18n';
import { type EffectNode, followed, groupedWith, PROJECT_ROW } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { type ValueHandle, valueHandle } from './value-handle.ts';

const labels = { faderDb: () => tx('音量'), pan: () => tx('声像') };

export function stripHandle(project: ProjectClient, stripId: string, field: 'faderDb' | 'pan'): ValueHandle {
  const { mirror } = project;
  /** The others of its group go along, as the engine will have it. */
  const othersWith = (value: number, ungrouped: boolean): [id: string, value: number, isMoved: boolean][] => {
    const from = mirror.getBaseRow('strips', stripId);
    const mixer = mirror.getRow('project', PROJECT_ROW)?.mixer ?? {};
    // Nobody follows when the strip is moved alone or its row is gone. Members for which
    // `followed` gives no number are left out.
    return (ungrouped || !from ? [] : groupedWith(mixer, stripId)).flatMap((id) => {
      const strip = mirror.getBaseRow('strips', id);
      const moved = strip && from && followed(strip, from, { [field]: value })[field];
      // The last entry tells whether the member really changes; a missing field counts as 0. A
      // member at 12 dB that is pushed further up stays there and gets false.
      return typeof moved === 'number' ? [[id, moved, moved !== (strip?.[field] ?? 0)]] : [];
    });
  };
  const tell = (id: string, value: number | null) => void project.previewStrip(id, { [field]: value }).catch(() => {});
  // The followers told so far in this gesture. Letting go uses this set instead of asking for the
  // group again, so a strip that has left the group meanwhile is still released.
  const heard = new Set<string>();
  return valueHandle(project, {
    key: `${stripId}/${field}`,
    label: labels[field](),
    show(preview, value, ungrouped) {
      preview.set('strips', stripId, { [field]: value });
      for (const [id, moved] of othersWith(value, ungrouped)) preview.set('strips', id, { [field]: moved });
    },
    hear(value, ungrouped) {
      tell(stripId, value);
      if (value === null) {
        for (const id of heard) tell(id, null);
        heard.clear();
        return;
      }
      for (const [id, moved, isMoved] of othersWith(value, ungrouped)) {
        heard.add(id);
        // The engine lets go by itself only of what an edit changes.
        tell(id, isMoved ? moved : null);
      }
    },
    // Names just the one strip, even when others were shown moving. `ungrouped` is left out unless
    // it is true.
    commands: (value, ungrouped) => [{ cmd: 'setStrip', stripId, [field]: value, ...(ungrouped && { ungrouped }) }],
  });
}

export function sendHandle(project: ProjectClient, stripId: string, bus: string): ValueHandle {
  const { mirror } = project;
  return valueHandle(project, {
    key: `${stripId}/send/${bus}`,
    label: tx('发送电平'),
    show(preview, levelDb) {
      const sends = mirror.getBaseRow('strips', stripId)?.sends ?? [];
      // The row's list is replaced as a whole, so the other sends are copied along. Without a send
      // to this bus the list stays as it is.
      preview.set('strips', stripId, { sends: sends.map((send) => (send.bus === bus ? { ...send, levelDb } : send)) });
    },
    hear: (levelDb) =>
      void project.previewStrip(stripId, { sends: levelDb === null ? null : { [bus]: { levelDb } } }).catch(() => {}),
    commands: (levelDb) => [{ cmd: 'setSend', stripId, bus, levelDb }],
  });
}

export function sendPanHandle(project: ProjectClient, stripId: string, bus: string): ValueHandle {
  return valueHandle(project, {
    key: `${stripId}/sendPan/${bus}`,
    label: tx('发送声像'),
    show(preview, pan) {
      const mixer = project.mirror.getBaseRow('project', PROJECT_ROW)?.mixer ?? {};
      // This pan is previewed in the project's mixer row, not in the strip's row. Both the strip's
      // entry and its sends may be missing; spreading undefined then adds nothing.
      const extras = mixer.strips?.[stripId];
      const sends = { ...extras?.sends, [bus]: { pan } };
      const strips = { ...mixer.strips, [stripId]: { ...extras, sends } };
      preview.set('project', PROJECT_ROW, { mixer: { ...mixer, strips } });
    },
    hear: (pan) =>
      void project.previewStrip(stripId, { sends: pan === null ? null : { [bus]: { pan } } }).catch(() => {}),
    commands: (pan) => [{ cmd: 'setSend', stripId, bus, pan }],
  });
}

/** One number of an effect. */
export function paramHandle(project: ProjectClient, stripId: string, insertId: string, param: string): ValueHandle {
  // Read anew at each call, since the inserts can change between the start of a drag and its end.
  const insertsOf = () => project.mirror.getBaseRow('strips', stripId)?.inserts ?? [];
  const withValue = (node: EffectNode, value: number) => ({ ...node, [param]: value }) as EffectNode;
  return valueHandle(project, {
    key: `${stripId}/${insertId}/${param}`,
    label: tx('效果参数'),
    show(preview, value) {
      const inserts = insertsOf().map((insert) =>
        insert.id === insertId ? { ...insert, node: withValue(insert.node, value) } : insert,
      );
      preview.set('strips', stripId, { inserts });
    },
    hear: (value) =>
      void project
        .previewStrip(stripId, { inserts: value === null ? null : { [insertId]: { [param]: value } } })
        .catch(() => {}),
    commands(value) {
      const insert = insertsOf().find(({ id }) => id === insertId);
      // The whole node is sent with one number replaced. If the insert was deleted meanwhile there
      // is no command, and the preview is cancelled instead of stored.
      return insert ? [{ cmd: 'updateInsert', stripId, insertId, node: withValue(insert.node, value) }] : [];
    },
  });
}
