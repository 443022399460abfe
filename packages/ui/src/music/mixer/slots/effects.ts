/*
 * Asks the engine which effects it offers, and names inserts with the help of that answer.
 * useEffects shares one request per project through the known map, and describeInsert takes its
 * result, null included.
 */
import { translated, tx } from '@lumivane/core/i18n';
import type { EffectNode, Insert, Result } from '@lumivane/core/music';
import type { ProjectClient } from '@lumivane/tessik-client/client';
import { useEffect, useState } from 'react';
import { insertLabels } from '../../places/index.ts';

export type OfferedEffect = Result<'plugins.status'>['effects'][number] & { node: EffectNode };

/**
 * Holds promises, so components that mount while a request is running share it. The weak keys do
 * not keep a project alive.
 */
const known = new WeakMap<ProjectClient, Promise<OfferedEffect[]>>();

/** What the engine can put into a strip; none until it has answered. */
export function useEffects(project: ProjectClient): readonly OfferedEffect[] | null {
  const [effects, setEffects] = useState<OfferedEffect[] | null>(null);
  useEffect(() => {
    // Drops an answer that arrives after unmounting or a change of project.
    let shown = true;
    const asked = known.get(project) ?? project.pluginStatus().then((status) => status.effects as OfferedEffect[]);
    known.set(project, asked);
    // A failed request is forgotten, so the next mount asks again.
    asked.then(
      (list) => shown && setEffects(list),
      () => known.delete(project),
    );
    return () => {
      shown = false;
    };
  }, [project]);
  return effects;
}

const CUSTOM: Record<string, () => string> = {
  'hal.convolutionReverb': () => tx('卷积混响'),
  'tessik.cabSim': () => tx('箱体模拟'),
};

/**
 * Nodes without a kind give the same empty text and so match by type alone.
 */
const kindOf = (node: EffectNode) => ('kind' in node ? node.kind : '');

/** The effect's name, and whether this engine can play it. */
export function describeInsert(
  insert: Insert,
  effects: readonly OfferedEffect[] | null,
): { name: string; playable: boolean } {
  const { node } = insert;
  const offered = effects?.find((effect) => effect.node.type === node.type && kindOf(effect.node) === kindOf(node));
  const kind = kindOf(node);
  const registered = insertLabels.all().flatMap(({ label }) => label(insert) ?? [])[0];
  // The first name found wins, down to the bare kind or type.
  const name = registered ?? (offered && translated(offered.name)) ?? CUSTOM[kind]?.() ?? (kind || node.type);
  return { name, playable: effects === null || offered !== undefined || kind in CUSTOM };
}
