/*
 * From the names that a model writes to cards, nodes and relations. An ambiguous one is always refused.
 */

import { defaultRelationsText } from '@lumivane/ai/library-tools';
import { type CardHead, type CardLink, cardKey, type MapNode, type MindMap } from '@lumivane/core/formats';
import { mt, tx } from '@lumivane/core/i18n';
import { cardsShown, findNode, type KnownCards, walkMapNodes } from '@lumivane/core/library';
import { type CardLibrary, inverseKind, RELATION_KINDS } from '@lumivane/core/relations';
import { type Args, app, cardHeadOf, library } from './library.ts';
import { findMap, givenSet, normalizeMapRef, type Purpose, resolveSetRef, withoutSet } from './lookups.ts';
import { cut, listed, quoted, textArg } from './wording.ts';

/** Where card references are looked up. */
export interface RelationContext {
  set: string;
  map?: string;
  /** Keys of the cards that the map places; they are preferred. */
  placed: ReadonlySet<string>;
  /** The library, or an edit under way. */
  cards: KnownCards;
}

export function relationContext(args: Args, purpose: Purpose = 'read'): RelationContext {
  const vault = library();
  const named = givenSet(args.set, purpose);
  const mref = normalizeMapRef(args.map);
  let key = mref ? findMap(mref, named, purpose) : (app().map ?? undefined);
  if (mref && !key) throw new Error(tx('没有脑图「{mref}」', { mref }));
  // What happens to be open never overrules a set that was named.
  if (!mref && named && vault.map(key ?? '')?.set !== named) key = undefined;
  const map = vault.map(key ?? '');
  const set = map?.set ?? named ?? app().set;
  if (set === null) throw new Error(tx('没有打开的集合；请传 map 或 set'));
  return { set, map: map && key, placed: map ? cardsShown(map) : new Set(), cards: vault.known };
}

/** A card key, a bare id or a title: without the `card:` and the title that the tools print around an id. */
export function normalizeCardRef(reference: unknown): string {
  const text = textArg(reference);
  const printed = /^card\s*[:：]\s*(.+?)\s*(?:[「"].*)?$/is.exec(text)?.[1];
  return printed ?? text;
}

const loosely = (title: string): string =>
  title
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[\s"'“”‘’「」『』《》`]/g, '');

/** 2 for the very title, 1 for one that differs only in case, blanks and quotation marks. */
function titleStrength({ title = '' }: CardHead, reference: string): number {
  if (title.trim() === reference) return 2;
  return loosely(title) !== '' && loosely(title) === loosely(reference) ? 1 : 0;
}

export const cardMention = ({ id, title = '' }: CardHead): string =>
  `card:${id}${mt('', ' ')}${quoted(cut(title, 30))}`;

export function pickByTitle(cards: readonly CardHead[], r: string, what = mt('卡片', 'card')): CardHead | undefined {
  const exact = cards.find((card) => card.id === r || cardKey(card) === r);
  if (exact) return exact;
  for (const strength of [2, 1]) {
    const found = cards.filter((card) => titleStrength(card, r) === strength);
    if (found.length === 1) return found[0];
    if (found.length > 1) {
      const v2 = listed(found.map(({ id, title = '' }) => `card:${id}「${cut(title, 30)}」`));
      throw new Error(tx('「{r}」对上了好几张{what}，用 id 指明：{v2}', { r, what, v2 }));
    }
  }
  return undefined;
}

const cardsOfSet = ({ cards, set }: RelationContext): CardHead[] => cards.cardsOf(set);

/** Gives the card's key. */
export function resolveCardRef(context: RelationContext, reference: unknown): string {
  const n = normalizeCardRef(reference);
  if (!n) throw new Error(tx('缺卡片'));
  const byId = [n, `${context.set}/${n}`].find((key) => context.cards.card(key));
  if (byId) return byId;
  // A map may also show cards of other sets.
  const guest = [...context.placed].find((key) => key.endsWith(`/${n}`) && context.cards.card(key));
  if (guest) return guest;

  const all = cardsOfSet(context);
  const placed = all.filter((card) => context.placed.has(cardKey(card)));
  const title = withoutSet(n, context.set);
  const found = [n, title].flatMap((name) => pickByTitle(placed, name) ?? pickByTitle(all, name) ?? [])[0];
  if (found) return cardKey(found);
  const similar = all.filter((card) => card.title?.toLowerCase().includes(title.toLowerCase())).slice(0, 6);
  const list = listed(similar.map(cardMention));
  throw new Error(
    similar.length > 0
      ? mt(
          `找不到卡片「${n}」。标题里含「${n}」的：${list}`,
          `Card "${n}" not found. Cards whose title contains "${n}": ${list}`,
        )
      : mt(
          `找不到卡片「${n}」（刚提议、还没应用的卡片也找不到）`,
          `Card "${n}" not found (cards that were just proposed and not yet applied can not be found either)`,
        ),
  );
}

/** As `resolveCardRef`, for tools that need no set: without one, an id is found anywhere in the library. */
export function resolveCard(reference: unknown, set?: string): string {
  const vault = library();
  const n = normalizeCardRef(reference);
  if (!n) throw new Error(tx('缺卡片'));
  if (vault.known.card(n)) return n;
  const keys =
    set === undefined ? [...vault.sets.keys()].map((id) => `${id}/${n}`).filter((key) => vault.known.card(key)) : [];
  if (keys.length > 1)
    throw new Error(
      tx('「{r}」对上了好几张{what}，用 id 指明：{v2}', { r: n, what: mt('卡片', 'card'), v2: listed(keys) }),
    );
  return keys[0] ?? resolveCardRef(relationContext({ set: set ?? resolveSetRef(undefined) }), n);
}

/** The node with this id, or the only one that shows the card of this id or title. */
export function resolveNodeRef(
  map: MindMap,
  reference: unknown,
  cards: Pick<CardLibrary, 'card'> = library().known,
): MapNode {
  const text = textArg(reference);
  const byId = findNode(map, /^node\s*[:：]\s*(\S+)/i.exec(text)?.[1] ?? text);
  if (byId) return byId.node;

  const shown = [...cardsShown(map)].flatMap((key) => cards.card(key) ?? []);
  const card = text ? pickByTitle(shown, normalizeCardRef(text)) : undefined;
  const nodes: MapNode[] = [];
  if (card) walkMapNodes(map, (node) => node.card === cardKey(card) && nodes.push(node));
  const [only, second] = nodes;
  if (only && !second) return only;
  const ids = listed(nodes.map(({ node }) => `node:${node}`));
  throw new Error(
    second
      ? mt(
          `「${text}」在这张脑图里出现了好几次，用节点 id 指明：${ids}`,
          `"${text}" is in this map several times; give the node id: ${ids}`,
        )
      : mt(
          `脑图「${map.title}」（集合 ${map.set}）里没有节点「${text}」；用 app_map_outline 查看节点 id`,
          `The map "${map.title}" (collection ${map.set}) has no node "${text}"; app_map_outline shows the node ids`,
        ),
  );
}

/** The Chinese and English names of the default relations, and other words for them. */
const RELATION_ALIASES: Record<string, string> = {
  F: '父母,父亲,母亲,parent,father,mother',
  C: '子女,孩子,儿子,女儿,child,son,daughter',
  E: '本质,essence',
  X: '表象,appearance',
  D: '主人,master',
  S: '仆人,servant',
  W: '剩余的来处,source of the surplus',
  R: '剩余,surplus',
  O: '镜像的原型,原型,original of the mirror image,original',
  M: '镜像,mirror image,mirror',
  L: '恋人,爱人,lover',
  Y: '朋友,friend',
};

const relationCardName = () => mt('关系卡片', 'relation card');

export const relationCardTitle = (card: CardHead | undefined): string => card?.title || relationCardName();

/** A default relation's code, or the key of a relation card. */
export function resolveRelationType(context: RelationContext, reference: unknown): { v: string; label: string } {
  const n = textArg(reference);
  if (!n) throw new Error(tx('缺 type（关系种类）'));
  for (const [v, { label }] of RELATION_KINDS) {
    if (n === v || n === label() || RELATION_ALIASES[v]?.split(',').includes(n.toLowerCase()))
      return { v, label: label() };
  }
  const all = cardsOfSet(context);
  const relationCards = all.filter(({ relation }) => relation);
  const card = pickByTitle(relationCards, normalizeCardRef(n), relationCardName());
  if (card) return { v: cardKey(card), label: relationCardTitle(card) };

  const defaults = defaultRelationsText();
  const titles =
    relationCards.length > 0
      ? listed(relationCards.map((one) => quoted(relationCardTitle(one))))
      : mt('（这个集合还没有）', '(this collection has none yet)');
  const title = all.find((one) => !one.relation && titleStrength(one, n) === 2)?.title;
  const hint = title
    ? mt(
        `有一张普通卡片叫「${title}」：要把它当关系用，加 as_relation: true。`,
        `There is a regular card titled "${title}": to use it as a relation, add as_relation: true.`,
      )
    : mt(
        '要用一种写了内容的新关系，用 op: "new_relation_card"。',
        'To use a new relation with its own content, use op: "new_relation_card".',
      );
  throw new Error(
    mt(
      `认不出关系种类「${n}」。默认关系：${defaults}；关系卡片：${titles}。${hint}`,
      `Unrecognized relation type "${n}". Default relations: ${defaults}; relation cards: ${titles}. ${hint}`,
    ),
  );
}

/** A link as its owner holds it; `pf` and `pt` are the cards as the caller named them, from and to. */
export interface RelationHandle extends CardLink {
  owner: string;
  pf: string;
  pt: string;
}

function linkById(context: RelationContext, raw: string): RelationHandle {
  const [, reference, number] = /^link\s*[:：]\s*(.+)#(\d+)$/i.exec(raw) ?? [];
  if (!reference) throw new Error(tx('关系编号「{raw}」的格式是 link:卡片id#序号（app_relations 里给的）', { raw }));
  const owner = resolveCardRef(context, reference);
  // The numbers are those that the model has read, also when earlier operations of its call have removed links.
  const link = (library().known.card(owner) ?? cardHeadOf(owner, context.cards)).links?.[Number(number) - 1];
  if (!link) throw new Error(tx('没有关系 {raw}（可能已经改过了，重新用 app_relations 看一下）', { raw }));
  return { ...link, owner, pf: owner, pt: link.to };
}

/** The existing relation that an operation names: by `link`, or by `from`, `to` and perhaps `type`. */
export function resolveLink(context: RelationContext, args: Args): RelationHandle {
  if (textArg(args.link)) return linkById(context, textArg(args.link));
  const [pf, pt] = [resolveCardRef(context, args.from), resolveCardRef(context, args.to)];
  const titleOf = (key: string) => cut(cardHeadOf(key, context.cards).title ?? '', 20);
  const names = { from: titleOf(pf), to: titleOf(pt) };
  const held = (owner: string, other: string): RelationHandle[] =>
    (cardHeadOf(owner, context.cards).links ?? [])
      .filter(({ to }) => to === other)
      .map((link) => ({ ...link, owner, pf, pt }));
  const [forth, back] = [held(pf, pt), held(pt, pf)];

  const type = textArg(args.type) ? resolveRelationType(context, args.type) : undefined;
  let found = [...forth, ...back];
  if (type) {
    found = forth.filter(({ v }) => v === type.v);
    if (found.length === 0) found = back.filter(({ v }) => v === inverseKind(type.v));
  }
  const [only, second] = found;
  if (second)
    throw new Error(
      tx('「{from}」和「{to}」之间有 {length} 条关系，写上 type 或用 link 编号指明', {
        ...names,
        length: found.length,
      }),
    );
  if (only) return only;
  throw new Error(
    type
      ? tx('「{to}」是「{from}」的{label}——这条关系不存在', { ...names, label: type.label })
      : tx('「{from}」和「{to}」之间没有关系', names),
  );
}
