import { getLang, translated } from '@lumivane/core/i18n';
import type { ToolSpec } from '@lumivane/core/music';
import { musicToolClass } from '../guard/index.ts';
import type { Decl } from '../plan/index.ts';
import { type CardNames, musicCard } from './card.ts';

/** The engine's orchestration carries these out, so its list of tools lacks them. */
export const ORCH_TOOL_NAMES: ReadonlySet<string> = new Set(['tessik_stage', 'tessik_describe']);

export interface MusicDecl extends Decl {
  label: string;
  pathParams: readonly string[];
  /** What the user is asked; absent for tools that only read. */
  card?(args: Record<string, unknown>, names?: CardNames): { title: string; detail: string };
}

/** The engine's tools as agents know them, in the interface's language. */
export function musicDeclsFromSpecs(tools: readonly ToolSpec[]): MusicDecl[] {
  const lang = getLang() === 'zh' ? 'zh' : 'en';
  return tools.map(({ name, label, description, parameters, pathParams = [] }) => ({
    name,
    label: translated(label),
    description: description[lang],
    parameters,
    pathParams,
    ...(musicToolClass(name) !== 'read' && {
      card: (args, names) => musicCard({ label: translated(label), pathParams }, args, names),
    }),
  }));
}
