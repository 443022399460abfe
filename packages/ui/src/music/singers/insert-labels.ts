import { tx } from '@lumivane/core/i18n';

type Fields = Record<string, unknown>;

/** A file's or model's name, without folders and ending. */
const nameOf = (path: unknown): string =>
  typeof path === 'string' ? (path.split(/[\\/]/).at(-1) ?? '').replace(/\.[a-z0-9]{1,5}$/i, '') : '';

const joined = (...parts: string[]) => parts.filter(Boolean).join(' · ');

/** What an amp's head or cabinet is called in a chain of effects; nothing for any other effect. */
export function ampInsertLabel(node: object, record?: Fields): string | undefined {
  const { type, kind, assetPath, model, irPath } = node as Fields;
  if (type !== 'custom') return undefined;
  if (kind === 'tessik.nam') return joined(tx('箱头'), nameOf(assetPath) || nameOf(model));
  if (kind === 'tessik.cabSim') return tx('箱体');
  const isCabinet = kind === 'hal.convolutionReverb' && record?.role === 'cab' && typeof irPath === 'string';
  return isCabinet ? joined(tx('箱体'), nameOf(irPath)) : undefined;
}
