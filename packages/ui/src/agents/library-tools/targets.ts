/*
 * Resolves the references in a call's arguments and writes what each stands for, so that a person
 * can judge the call before it runs. Every kind of argument passes through one local helper
 * together with a function that finds the name, and the results gather in one shared map. A
 * reference that can't be resolved is dropped.
 */
import type { MapNode } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { relationContext, resolveCard, resolveCardRef, resolveLink, resolveNodeRef } from './card-lookups.ts';
import { type Args, cardHeadOf, mapOf, setName } from './library.ts';
import { givenSet, resolveMapRef, resolveSetRef, resolveSourceRef } from './lookups.ts';
import { relationLine } from './texts.ts';
import { lines, listArg, textArg } from './wording.ts';

/**
 * Counts all descendants, not just children: a node with one child that itself has one child gives
 * 2.
 */
const countBelow = ({ children }: MapNode): number => children.reduce((n, child) => n + 1 + countBelow(child), 0);

function cardName(key: string): string {
  const { title, excerpt } = cardHeadOf(key);
  return title?.trim() || excerpt?.trim() || tx('（无标题）');
}

function nodeName(node: MapNode): string {
  const [name, n] = [cardName(node.card), countBelow(node)];
  return n > 0 ? tx('{name}（下面还有 {n} 个）', { name, n }) : name;
}

/** What the ids and shortened names in a call stand for, a line each, for the card that asks about it. */
export function targets(args: Args): string {
  // Keyed by the reference as given, so one that recurs in several ops gets a single line, at its
  // first position.
  const told = new Map<string, string>();
  function tell(references: unknown, nameOf: (reference: unknown) => string): void {
    for (const reference of listArg(references)) {
      const given = textArg(reference);
      try {
        const name = given && nameOf(reference);
        if (name && name !== given) told.set(given, `${given} → ${name}`);
      } catch {
        // The call itself will say what is wrong with it.
      }
    }
  }
  // Functions, not values: they run inside the try of tell, so a bad set or map costs only the
  // lines that depend on it.
  const set = () => givenSet(args.set);
  const map = () => mapOf(resolveMapRef(args.map, set()));
  for (const given of [args.set, args.to_set]) tell(given, (reference) => setName(resolveSetRef(reference)));
  tell(args.map, () => map().title);
  for (const given of [args.nodes, args.node, args.parent_node])
    tell(given, (reference) => nodeName(resolveNodeRef(map(), reference)));
  tell(args.card, (reference) => cardName(resolveCard(reference, set())));
  for (const given of [args.sources, args.source])
    tell(given, (reference) => resolveSourceRef(resolveSetRef(args.set), reference, 'change').name);
  for (const op of listArg(args.ops) as Args[]) {
    const inOp = (reference: unknown) => cardName(resolveCardRef(relationContext(args), reference));
    for (const given of [op?.from, op?.to, op?.card]) tell(given, inOp);
    tell(op?.link, () => {
      const context = relationContext(args);
      const { owner, to, v } = resolveLink(context, op);
      // The id of a link holds its position, so the resolved link is looked up again by target and
      // relation.
      const index = cardHeadOf(owner).links?.findIndex((link) => link.to === to && link.v === v) ?? -1;
      return relationLine(owner, index).replace(/^\S+\s+/, '');
    });
  }
  return lines(...told.values());
}
