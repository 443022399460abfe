/*
 * Declares the tools by which a model adds, changes, moves and deletes the cards and nodes of a
 * map. A declaration holds texts, an argument schema, an approval title and a short detail; it
 * does not carry out the change. The field groups are functions shared between adding and
 * updating, so a card is described alike in both, in the language of the moment. `write` and
 * `detail` get arguments as the model wrote them, and read them through `said`, `items` and
 * `dotted`, which turn values of a wrong type into empty ones.
 */
import { mt, tx } from '@lumivane/core/i18n';
import { flag, list, number, parameters, text, texts } from '../tool-schema/index.ts';
import { type Args, appTool, dotted, inPlace, items, mapArguments, said, setArgument } from './decl.ts';

/**
 * Serves as the description of `color` in either language, without going through `mt`.
 */
const COLORS = 'yellow, orange, red, pink, purple, blue, teal, green, gray';

/** What a card says, as arguments of a tool. */
export const cardFields = () => ({
  title: text(mt('简短的标题', 'A short title')),
  excerpt: text(
    mt(
      '原文的话（Markdown，公式写成 $...$）；不传就用 quote',
      "The source's own words (Markdown, math as $...$); by default the quote",
    ),
  ),
  note: text(
    mt('解释、总结等不是原文的话（Markdown）', "Explanation, summary or whatever is not the source's words (Markdown)"),
  ),
  color: text(COLORS),
  tags: texts(mt('标签，不带 #', 'Tags, without #')),
});

/** Where in a source a card comes from, as arguments of a tool. */
export const placeFields = () => ({
  quote: text(
    mt(
      '从原文逐字复制的一两句；卡片会高亮并跳到这句话',
      'One or two sentences copied word for word from the source; the card will highlight them and jump there',
    ),
  ),
  source: text(mt('原句所在原文的文件名', 'File name of the source that holds the quote')),
  page: number(mt('原句在第几页（节），从 1 数起', 'Page (or section) of the quote, from 1')),
  crop: flag(
    mt(
      '把 PDF 里的这几行截成图片放进卡片，适合公式',
      'Also put a picture of these PDF lines on the card, as for a formula',
    ),
  ),
});

/** Changes of a card's merged parts, as arguments of a tool. */
export function partFields() {
  // `crop` is left behind here: a merged part takes a quote and its place, but no picture.
  const { quote, source, page } = placeFields();
  return {
    more_quotes: list(
      parameters({ quote }, { source, page }),
      mt(
        '另外的原句（最多 8 条），各自成为这张卡片的一个合并段',
        'Further quotes (at most 8), each added to the card as a merged part',
      ),
    ),
    part_excerpts: list(
      parameters({ index: { type: 'number' }, excerpt: { type: 'string' } }),
      mt('改合并段的摘录；index 从 1 数起', 'New excerpts for merged parts; index counts from 1'),
    ),
  };
}

/** Not every provider takes a schema that refers to itself, so the levels are written out, without descriptions. */
function cardTree(levels: number, fields: Record<string, { description: string }>): object {
  // Strips the descriptions for the levels below, so that they appear once at the top and the
  // schema does not repeat them at each depth.
  const bare = Object.entries(fields).map(([name, { description: _, ...field }]) => [name, field]);
  // The recursion ends in a card with nothing but a title. Called with 3, it writes out three
  // levels with the full fields and a fourth with `title` alone.
  const child =
    levels > 1 ? cardTree(levels - 1, Object.fromEntries(bare)) : parameters({}, { title: { type: 'string' } });
  return parameters(
    {},
    { ...fields, children: list(child, mt('下级卡片，格式相同', 'Cards below it, in the same form')) },
  );
}

/**
 * Counts a whole tree, however deep the model nested it. A card A with children B and C, where C
 * holds D, gives 1 + 1 + (1 + 1) = 4. A `children` that is no list adds 0, and a null entry still
 * counts as one card, so a malformed call gets a title instead of an exception.
 */
const countCards = (cards: unknown): number =>
  items(cards).reduce((count: number, card) => count + 1 + countCards((card as Args | null)?.children), 0);

/**
 * Takes the purpose of the argument in both languages and adds the same hint on ids to each, so
 * callers pass plain strings rather than the result of `mt`.
 */
const node = (zh: string, en: string) =>
  text(mt(`${zh}：大纲里的节点 id（node:…）`, `${en}: a node id (node:…) from the outline`));

export const addCards = appTool({
  name: 'app_add_cards',
  label: () => tx('添加卡片'),
  description: () =>
    mt(
      '往脑图里添加卡片，用 children 嵌套，层数不限。把整棵树放在一次调用里（最多 500 张），用户撤销一次就能全部收回。一张卡片只讲一件事。内容来自原文的卡片要带上 quote 和 page，这样才能跳回那句话。返回新卡片的 id，以及哪些原句没找到。',
      'Add cards to a map, nested to any depth with children. Put the whole tree into one call (at most 500 cards), so that one undo takes it all back. Keep to one idea per card. Give a card that comes from a source its quote and page, so that it jumps to that sentence. Answers with the new ids and any quotes that were not found.',
    ),
  // Content and place fields are merged at every full level, so a nested card can carry its own
  // quote and source. The outer `source` stands in for quotes that name none.
  parameters: () =>
    parameters(
      {
        cards: list(
          cardTree(3, { ...cardFields(), ...placeFields() }),
          mt('新卡片，按顺序', 'The new cards, in order'),
        ),
      },
      {
        ...mapArguments(),
        parent_node: node('挂在哪里，不传就是根节点', 'Where to hang them, by default under the root'),
        source: text(mt('没写 source 的原句都在这份原文里', 'The source of all quotes that name none')),
      },
    ),
  // The number covers nested cards too, so the user approves the real size of the change and not
  // just the top row.
  write: (args) => inPlace(tx('添加 {n} 张卡片', { n: countCards(args.cards) }), args),
  detail: ({ cards, set }) => dotted(tx('{n} 张卡片', { n: countCards(cards) }), set),
});

export const updateCard = appTool({
  name: 'app_update_card',
  label: () => tx('修改卡片'),
  description: () =>
    mt(
      '修改一张卡片。只传要改的字段：传了的会整个替换（空字符串或空列表就是清空），所以先用 app_read_cards 看看原来写了什么；要保留用户的笔记就用 append_note。传 quote 可以补上或更换它在原文里的位置。',
      "Change one card. Pass only the fields to change: each is replaced whole (an empty text or list clears it), so look at the card with app_read_cards first, and use append_note to keep the user's note. A quote gives the card a place in its source, or a new one.",
    ),
  parameters: () =>
    parameters(
      { card: text(mt('卡片 id（card:…）或完整的标题', 'Card id (card:…) or its whole title')) },
      {
        set: setArgument(),
        ...cardFields(),
        append_note: text(mt('接在原来的笔记后面', 'Added after the present note')),
        ...placeFields(),
        ...partFields(),
      },
    ),
  // Shows the card as the model named it, by id or by title; nothing is looked up here.
  write: (args) => inPlace(tx('修改卡片 {card}', { card: said(args.card) }), args),
  // Prefers the new title. One that is absent, blank or being cleared comes out empty, and then
  // the card's id or title is shown.
  detail: ({ title, card }) => said(title) || said(card),
});

export const moveNode = appTool({
  name: 'app_move_node',
  label: () => tx('移动节点'),
  description: () =>
    mt(
      '在一张脑图里把一个节点连同它的下级移到另一个节点下面，或者调整它在同级里的次序。',
      'Move a node with all below it under another node of the same map, or to another position among its siblings.',
    ),
  parameters: () =>
    parameters(
      { node: node('要移动的', 'What to move'), parent_node: node('新的上级', 'Its new parent') },
      {
        ...mapArguments(),
        position: number(
          mt('移动后排第几，从 1 数起；不传就排最后', 'Its position afterwards, from 1; last by default'),
        ),
      },
    ),
  // Both ends appear as the ids that were passed, trimmed.
  write: (args) => inPlace(tx('把 {what} 移到「{to}」', { what: said(args.node), to: said(args.parent_node) }), args),
  detail: ({ set, map }) => dotted(set, map),
});

export const deleteNodes = appTool({
  name: 'app_delete_nodes',
  label: () => tx('删除节点'),
  description: () =>
    mt(
      '从脑图里删除节点和它们的全部下级。不再出现在任何脑图里的卡片会连同笔记一起删除；想留下的下级要先移走。只在用户要求删除时用。',
      'Delete nodes from a map with everything below them. A card that no map shows any more is deleted with its note, so move away first what should stay. Use it only when the user asks for a deletion.',
    ),
  parameters: () =>
    parameters({ nodes: texts(mt('大纲里的节点 id（node:…）', 'Node ids (node:…) from the outline')) }, mapArguments()),
  // Counts the nodes listed in the call, not those below them, which is why the title mentions the
  // latter without a number.
  write: (args) => inPlace(tx('删除 {n} 个节点和它们的下级', { n: items(args.nodes).length }), args),
  // Gives the collection and map, or an empty text when the call names neither.
  detail: ({ set, map }) => dotted(set, map),
});
