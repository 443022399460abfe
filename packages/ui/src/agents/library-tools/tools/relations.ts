/*
 * Reports the links between cards, edits them in batches and switches a map's relation view. A
 * report picks its card, map or set through relationContext, and linkLines turns the links that
 * pass its test into text. A batch runs in order on one overlay inside a single editLibrary call,
 * so a later operation works on what earlier ones left. The links of the changed cards are then
 * read back from the library for the answer.
 */
import { defaultRelationsText } from '@lumivane/ai/library-tools';
import { type Card, type CardHead, cardKey, isRecord } from '@lumivane/core/formats';
import { mt, tx } from '@lumivane/core/i18n';
import { createCard, type EditOverlay } from '@lumivane/core/library';
import { addLink, flipLink, kinshipTitles, removeLink, replaceLink } from '@lumivane/core/relations';
import { cleanErrorText } from '../../../frame/app/index.ts';
import { linkWebPictures } from '../../../text/markdown/index.ts';
import {
  cardMention,
  type RelationContext,
  relationContext,
  resolveCardRef,
  resolveLink,
  resolveRelationType,
} from '../card-lookups.ts';
import { type Args, cardHeadOf, cardOf, editLibrary, library, mapOf, setName } from '../library.ts';
import { givenSet, resolveMapRef } from '../lookups.ts';
import { mapMention, relationLine } from '../texts.ts';
import { cut, firstOf, lines, listed, requiredArg, requiredList, textArg } from '../wording.ts';

const MOST_LINES = 400;

/** The lines of the links that pass the test. */
const linkLines = (
  cards: readonly CardHead[],
  test: (owner: string, to: string, v: string) => boolean = () => true,
): string[] =>
  cards.flatMap((card) =>
    (card.links ?? []).flatMap(({ to, v }, index) =>
      test(cardKey(card), to, v) ? relationLine(cardKey(card), index) : [],
    ),
  );

function kinshipLine(person: string): string | false {
  const kin = kinshipTitles(library().known, person).map(
    ({ title, who }) => `${title} ${cardMention(cardHeadOf(who))}`,
  );
  return kin.length > 0 && mt(`亲属称谓：${listed(kin)}`, `Chinese kinship terms: ${listed(kin)}`);
}

/**
 * With a card, finds the links it owns, is the target of or serves as the type of, whatever set
 * they are in. Without one, a link counts as soon as either end lies in the meant map or set.
 */
export function relations(args: Args): string {
  const context = relationContext(args);
  const { set, map, placed } = context;
  const all = library().known.allCards();
  const card = textArg(args.card) ? resolveCardRef(context, args.card) : undefined;
  // A set that was named alone is meant as a whole, whichever of its maps is open.
  const ofMap = map !== undefined && (textArg(args.map) || !textArg(args.set));
  // The slash keeps out a set whose id merely begins alike: birds/ does not match a key under
  // birds2/.
  const isMeant = (key: string) => (ofMap ? placed.has(key) : key.startsWith(`${set}/`));
  const found = linkLines(all, (owner, to, v) =>
    card ? [owner, to, v].includes(card) : isMeant(owner) || isMeant(to),
  );

  const whole = ofMap ? mapMention(mapOf(map)) : mt(`集合「${setName(set)}」`, `Collection "${setName(set)}"`);
  const subject = card ? cardMention(cardHeadOf(card)) : whole;
  const kinds = all
    .filter((one) => one.set === set && one.relation)
    .map((one) => `${cardMention(one)} ${cut(one.note ?? '', 60)}`.trim());
  return lines(
    mt(`${subject}有 ${found.length} 条关系`, `${subject} has ${found.length} relation(s)`),
    ...firstOf(found, MOST_LINES),
    card && kinshipLine(card),
    mt(`关系卡片：${listed(kinds)}`, `Relation cards: ${listed(kinds)}`),
    mt(`默认关系：${defaultRelationsText()}`, `Default relations: ${defaultRelationsText()}`),
  );
}

/** Changes the overlay; what it gives is told to the model. */
type Operation = (overlay: EditOverlay, context: RelationContext, op: Args) => string | false | undefined;

const touched = (card: Card): Card => ({ ...card, updated: new Date().toISOString() });

/**
 * Falls back only if the type does not resolve, as_relation is exactly true and a type was given.
 * The named card is then marked as a relation card in the overlay and its key becomes the type;
 * otherwise the first error goes on.
 */
function typeOf(overlay: EditOverlay, context: RelationContext, type: unknown, { as_relation }: Args): string {
  try {
    return resolveRelationType(context, type).v;
  } catch (error) {
    if (as_relation !== true || !textArg(type)) throw error;
    const key = resolveCardRef(context, type);
    overlay.putCard(touched({ ...cardOf(key, overlay), relation: true }));
    return key;
  }
}

/**
 * A link that is not added is no failure: it yields a remark and the batch goes on. An added one
 * yields false, so nothing is said of it.
 */
function join(overlay: EditOverlay, context: RelationContext, op: Args, v: string): string | false {
  const [from, to] = [resolveCardRef(context, op.from), resolveCardRef(context, op.to)];
  return (
    !addLink(overlay, from, { to, v, st: textArg(op.stage) }) && mt('这条关系已经有了', 'this relation exists already')
  );
}

/** The link that the operation names, where it stands in the edit under way. */
function linkOf(overlay: EditOverlay, context: RelationContext, op: Args) {
  const { owner, pf, pt, ...link } = resolveLink(context, op);
  const links = cardOf(owner, overlay).links ?? [];
  // Searched by target, type and stage because earlier operations may have shifted the links: once
  // the one at 0 is removed, the one that stood at 2 is at 1. A link already altered in this batch
  // is not found and throws.
  const index = links.findIndex(({ to, v, st }) => to === link.to && v === link.v && st === link.st);
  if (index < 0)
    throw new Error(tx('没有关系 {raw}（可能已经改过了，重新用 app_relations 看一下）', { raw: textArg(op.link) }));
  return { owner, pf, pt, link, index };
}

function personAttributes({ gender, born }: Args): Args {
  const letter = { m: 'm', male: 'm', 男: 'm', f: 'f', female: 'f', 女: 'f' }[textArg(gender).toLowerCase()];
  const year = textArg(born) ? Number(born) : undefined;
  // The typeof test also refuses a word such as constructor, for which the plain object above
  // finds an inherited function. Male with the text 1980 gives m and the number 1980; abc as a
  // year is NaN and throws, as does giving neither.
  if ((textArg(gender) && typeof letter !== 'string') || Number.isNaN(year) || (!letter && year === undefined))
    throw new Error(mt('person 要有 gender（m 或 f）或 born（年份）', 'person needs gender (m or f) or born (a year)'));
  return { ...(letter && { gender: letter }), ...(year !== undefined && { born: year }) };
}

const OPERATIONS: Record<string, Operation> = {
  add: (overlay, context, op) => join(overlay, context, op, typeOf(overlay, context, op.type, op)),
  remove(overlay, context, op) {
    const { owner, index } = linkOf(overlay, context, op);
    return void removeLink(overlay, owner, index);
  },
  change(overlay, context, op) {
    const { owner, pf, pt, link, index } = linkOf(overlay, context, op);
    const changed = { ...link, to: pt, v: typeOf(overlay, context, requiredArg(op.new_type, 'new_type'), op) };
    // If pf already owns the link, it is replaced at its index. Otherwise it must leave the old
    // owner before pf gets it, or both cards would hold it.
    if (owner === pf) return void replaceLink(overlay, owner, index, changed);
    removeLink(overlay, owner, index);
    return void addLink(overlay, pf, changed);
  },
  flip(overlay, context, op) {
    const { owner, index } = linkOf(overlay, context, op);
    return void flipLink(overlay, owner, index);
  },
  set_stage(overlay, context, op) {
    const { owner, link, index } = linkOf(overlay, context, op);
    return void replaceLink(overlay, owner, index, { ...link, st: textArg(op.stage) });
  },
  new_relation_card(overlay, context, op) {
    const title = requiredArg(op.title, 'title');
    const card = createCard(overlay, {
      set: context.set,
      kind: 'topic',
      title,
      note: linkWebPictures(textArg(op.note)),
      relation: true,
    });
    if (textArg(op.from) || textArg(op.to)) join(overlay, context, op, cardKey(card));
    return mt('新的关系卡片 ', 'new relation card ') + cardMention(card);
  },
  person(overlay, context, op) {
    const card = cardOf(resolveCardRef(context, op.card), overlay);
    // Attributes that were not given stay as they were: born alone leaves an existing gender in
    // place.
    return void overlay.putCard(touched({ ...card, attrs: { ...card.attrs, ...personAttributes(op) } }));
  },
};

function operate(overlay: EditOverlay, context: RelationContext, op: unknown, index: number): string | false {
  const name = isRecord(op) ? textArg(op.op) : '';
  try {
    // hasOwn keeps inherited names such as toString from passing as operations. An op that is no
    // record has an empty name and fails here too.
    if (!Object.hasOwn(OPERATIONS, name)) {
      const known = listed(Object.keys(OPERATIONS));
      throw new Error(mt(`op 要是这几种之一：${known}`, `op must be one of: ${known}`));
    }
    const remark = OPERATIONS[name]!(overlay, { ...context, cards: overlay }, op as Args);
    return Boolean(remark) && `ops[${index}]: ${remark}`;
  } catch (error) {
    throw new Error(
      lines(`ops[${index}]: ${cleanErrorText(error)}`, mt('所有操作都没有执行。', 'None of the operations was done.')),
    );
  }
}

export async function relate(args: Args): Promise<string> {
  const context = relationContext(args, 'change');
  const ops = requiredList(args.ops, 'ops');
  // The order of the two properties matters: remarks runs the operations, and only then does the
  // overlay hold the cards that changed is to list.
  const { remarks, changed } = await editLibrary(tx('修改卡片的关系'), (overlay) => ({
    remarks: ops.map((op, index) => operate(overlay, context, op, index)),
    changed: [...overlay.cards.keys()],
  }));
  // Read after the edit, since an index from before may now stand for another link. Links that
  // merely point to a changed card are not listed, and a key with no card is skipped.
  const now = linkLines(changed.flatMap((key) => library().card(key) ?? []));
  return lines(
    mt(`已完成 ${ops.length} 个操作。`, `Done: ${ops.length} operation(s).`),
    ...remarks,
    now.length > 0 &&
      mt('改过的卡片上现在的关系（编号可能变了）：', 'Relations now held by the changed cards (ids may have shifted):'),
    ...firstOf(now, MOST_LINES),
  );
}

export async function relationView(args: Args): Promise<string> {
  const key = resolveMapRef(args.map, givenSet(args.set, 'change'), 'change');
  const { on } = args;
  if (typeof on !== 'boolean') throw new Error(mt('需要 on（true 或 false）', 'on (true or false) is required'));
  await editLibrary(tx('切换关系视图'), (overlay) => {
    const { complex = false, ...map } = mapOf(key, overlay);
    // Off is stored as no complex field at all, so the field is taken out above and put back only
    // for on. A map already in the wanted state is not written.
    if (complex !== on) overlay.putMap({ ...map, ...(on && { complex: true }) });
  });
  return lines(
    mapMention(mapOf(key)),
    on
      ? mt('现在显示成关系视图。', 'It now shows as the relation view.')
      : mt('现在显示成树状。', 'It now shows as a tree.'),
  );
}
