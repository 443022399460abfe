import { tx } from '@lumivane/core/i18n';
import { type EffectNode, PROJECT_ROW } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { type ValueHandle, valueHandle } from './value-handle.ts';

const labels = { faderDb: () => tx('音量'), pan: () => tx('声像') };

export function stripHandle(project: ProjectClient, stripId: string, field: 'faderDb' | 'pan'): ValueHandle {
  return valueHandle(project, {
    key: `${stripId}/${field}`,
    label: labels[field](),
    show: (preview, value) => preview.set('strips', stripId, { [field]: value }),
    hear: (value) => void project.previewStrip(stripId, { [field]: value }).catch(() => {}),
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
      return insert ? [{ cmd: 'updateInsert', stripId, insertId, node: withValue(insert.node, value) }] : [];
    },
  });
}
