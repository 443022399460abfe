/*
 * Works out what the view of relations draws from the map, the vault and the view's settings.
 * `useRelationScene` settles which cards appear and where; `useEmphasis` takes that scene and only
 * dims edges and gives nodes a state, so a change of focus or preview needs no new layout.
 */
import type { MindMap } from '@lumivane/core/formats';
import { cardsShown, changeNodes } from '@lumivane/core/library';
import { deletionImpact, relationDistances } from '@lumivane/core/relations';
import { useMemo } from 'react';
import { useAppStore } from '../../../frame/app/index.ts';
import {
  CARD_NODE,
  dimUnfocused,
  type RelationScene,
  relationScene,
  type SceneEdge,
  type SceneNode,
  useRelationsView,
} from '../../relations/index.ts';
import { arrange } from '../scene/arrangement.ts';

/** A card takes this much of the tree, so that labels fit between the cards. */
const IN_TREE = { w: CARD_NODE.w + 110, h: CARD_NODE.h + 70 };

/**
 * Folded nodes are opened in a copy first, so that cards hidden in the tree get a place as well.
 */
function placesInTree(map: MindMap) {
  const unfolded = changeNodes(map, (node) => (node.collapsed ? { ...node, collapsed: false } : node));
  const { nodes } = arrange(unfolded, () => IN_TREE, false);
  // A Map keeps the last entry for a repeated key. Reversing the nodes therefore gives a card that
  // stands in the tree twice the place of its first node.
  return new Map(nodes.toReversed().map(({ card, box: { x, y } }) => [card, { x, y }]));
}

export function useRelationScene(map: MindMap): RelationScene {
  const vault = useAppStore((app) => app.vault!);
  const rev = useAppStore((app) => app.rev);
  const { stages, onlyRel, expanded, toggle, arrange: arranged } = useRelationsView();
  // biome-ignore lint/correctness/useExhaustiveDependencies: the cards change behind the revision
  return useMemo(() => {
    const places = arranged ? undefined : placesInTree(map);
    return relationScene(vault.known, { cards: cardsShown(map), places, stages, onlyRel, expanded, toggle });
  }, [vault, rev, map, stages, onlyRel, expanded, toggle, arranged]);
}

/** `far` is beyond the focus; the others tell what a previewed deletion would do. */
export type NodeState = 'far' | 'gone' | 'dangling' | 'safe';

/** What stands out and what recedes, by the focus or by the previewed deletion. */
export function useEmphasis(scene: RelationScene) {
  const vault = useAppStore((app) => app.vault!);
  const selected = useAppStore((app) => app.card);
  const { focus, steps, whatIf } = useRelationsView();
  return useMemo((): { edges: readonly SceneEdge[]; stateOf: (node: SceneNode) => NodeState | undefined } => {
    // A previewed deletion goes before the focus.
    if (whatIf !== null && vault.known.card(whatIf)) {
      const { dangling, safe } = deletionImpact(vault.known, whatIf);
      const states = new Map<string, NodeState>([[whatIf, 'gone']]);
      for (const card of dangling) states.set(card, 'dangling');
      for (const card of safe) states.set(card, 'safe');
      const going = scene.nodes.filter(({ card }) => card === whatIf || dangling.includes(card));
      const edges = dimUnfocused(scene.edges, new Set(going.map(({ key }) => key)));
      // Cards the deletion doesn't concern recede.
      return { edges, stateOf: ({ card }) => states.get(card) ?? 'far' };
    }
    // A selected card that isn't drawn can't be a centre, so everything keeps its normal look.
    if (!focus || selected === null || !scene.nodes.some(({ card }) => card === selected)) {
      return { edges: scene.edges, stateOf: () => undefined };
    }
    const reached = relationDistances(vault.known, selected, steps, new Set(scene.nodes.map(({ card }) => card)));
    // Leaves out the outermost ring: with 2 steps, the selected card and those at distance 1 are
    // inner, while those at distance 2 are reached but not inner. An unreached card counts as
    // `steps` away and so drops out too.
    const inner = scene.nodes.filter(({ card }) => card === selected || (reached.get(card)?.dist ?? steps) < steps);
    // A node that stands for a link is also near when both ends of the link are reached.
    const isNear = ({ card, link }: SceneNode) =>
      reached.has(card) || (link && reached.has(link.owner) && reached.has(link.to));
    const edges = dimUnfocused(scene.edges, new Set(inner.map(({ key }) => key)));
    return { edges, stateOf: (node) => (isNear(node) ? undefined : 'far') };
  }, [vault, scene, selected, focus, steps, whatIf]);
}
