/*
 * Builds the tool declarations that a model is offered: five tools that read and four that propose
 * changes. Small helpers produce the parameters that several tools share, so the same thing is
 * described in the same words wherever it occurs. `readingToolDefs` puts the lists together anew
 * on each call, which means that the texts from `mt` and `tx` are looked up then and not when the
 * module loads. Nothing here runs a tool.
 */
import { mt, tx } from '@lumivane/core/i18n';
import { cardFields, partFields, placeFields } from '../library-tools/index.ts';
import { flag, list, number, parameters, text, texts } from '../tool-schema/index.ts';

/**
 * `name` is what the model calls and what the prompt texts refer to, so a new name has to be
 * carried over to `readingIntro`, `readingSources` and the descriptions of the other tools.
 * `label` comes from `tx`, like the other words shown to the user, and `description` from `mt`,
 * like those for the model.
 */
export interface ReadingToolDef {
  name: string;
  label: string;
  description: string;
  parameters: object;
}

/**
 * A function, as are the helpers below, so that its text is fetched at each call and each tool
 * gets a parameter object from a call of its own.
 */
const source = () =>
  text(mt('原文的文件名；不传就是用户打开的那份', 'File name of the source; by default the one the user has open'));
/**
 * The `card:` form is the one that `cardRef` writes into attached cards, so the model can pass on
 * an id it has seen there.
 */
const card = () => text(mt('卡片的编号（card:…）或完整的标题', 'Card id (card:…) or its whole title'));
const map = () => text(mt('脑图的标题；不传就是用户打开的那张', 'Map title; by default the one the user has open'));
/**
 * The two arguments say what the node is for, and the accepted forms follow: `What to move`
 * becomes `What to move: a node (node:…) or its card (card:…)`.
 */
const node = (zh: string, en: string) =>
  text(mt(`${zh}：节点（node:…）或它的卡片（card:…）`, `${en}: a node (node:…) or its card (card:…)`));
/**
 * Counts from 1, as the model is told; whoever turns it into an array index has to subtract one.
 */
const position = () =>
  number(mt('排在第几个，从 1 数起；不传就排最后', 'Place among its siblings, from 1; by default the last'));

/**
 * In each `parameters` call the first object holds what the tool can't do without, and the second
 * what may be left out. That is why defaults such as the open source or map are described only in
 * the second. The descriptions also point from one tool to another, as `search_cards` does to
 * `read_cards`, so these tools belong together.
 */
const reading = (): ReadingToolDef[] => [
  {
    name: 'read_page',
    label: tx('阅读原文'),
    description: mt(
      '读原文的一页或连续几页（文档按节算），返回文字层和总页数。一次读不完时，结果会告诉你从哪里接着读。',
      'Read one page of a source or several in a row (a document counts sections). Gives the text layer and the number of pages. When not all fits, the result says where to read on.',
    ),
    parameters: parameters(
      {},
      {
        page: number(
          mt(
            '从第几页起，从 1 数起；不传就是用户正在看的那页',
            'First page, from 1; by default the one the user is looking at',
          ),
        ),
        to: number(mt('读到第几页（含）', 'Last page, inclusive')),
        source: source(),
        image: flag(
          mt(
            '只读这一页，并给出它的图，用来看图表和公式（仅 PDF）',
            'Read this page alone and see it as a picture too, for figures and formulas (PDF only)',
          ),
        ),
        offset: number(
          mt(
            '从这一页的第几个字接着读；只在结果让你接着读时用',
            'Character of the first page at which to go on; only when a result tells you to',
          ),
        ),
      },
    ),
  },
  {
    name: 'search_source',
    label: tx('搜索原文'),
    description: mt(
      '在一份原文里找一个词或短语，返回所在的页和前后文。按字面查找，不分大小写，不管空格和换行；所以要用原文的语言，词要短。',
      'Find a word or phrase in one source; gives the pages with some context. The match is literal, ignoring case, blanks and line breaks, so use the language of the source and keep it short.',
    ),
    parameters: parameters(
      { query: text(mt('要找的词', 'What to find')) },
      { source: source(), page: number(mt('从第几页找起', 'Page at which to begin')) },
    ),
  },
  {
    name: 'search_cards',
    label: tx('搜索卡片'),
    description: mt(
      '按词、标签或出处找这个集合里的卡片，每张一行。全文用 read_cards 读。',
      'Find cards of this collection by words, tag or source, one line each. Read them in full with read_cards.',
    ),
    parameters: parameters(
      {},
      {
        query: text(mt('标题、摘录或笔记里的词', 'Words in the title, excerpt or note')),
        tag: text(mt('标签', 'A tag')),
        source: text(mt('只要出自这份原文的', 'Only cards from this source')),
        limit: number(mt('最多几张', 'How many at most')),
      },
    ),
  },
  {
    name: 'read_cards',
    label: tx('查看卡片'),
    description: mt(
      '读卡片的全文：摘录、合并段、笔记、标签、出处。只读一张时，它的图片也会给你看。',
      'Read cards in full: excerpt, merged parts, note, tags and source. When you ask for a single card you also see its picture.',
    ),
    parameters: parameters({
      cards: texts(mt('卡片的编号（card:…）或完整的标题', 'Card ids (card:…) or whole titles')),
    }),
  },
  {
    name: 'view_map',
    label: tx('查看脑图'),
    description: mt(
      '看一张脑图的大纲：每个节点一行，带节点和卡片的编号。后面列出集合里别的脑图，以及你还没被应用的提议。',
      "See a map as an outline, one line per node with its node and card ids. It is followed by the collection's other maps and by your proposals that still wait.",
    ),
    parameters: parameters({}, { map: map() }),
  },
];

/**
 * The descriptions promise that these tools only propose and that a proposal can still be revised
 * or withdrawn. They have to stay in step with what `readingIntro` tells the model about the same
 * four tools.
 */
function proposing(): ReadingToolDef[] {
  // `create_card` and `update_card` both spread this object, so a field added to it shows up in
  // both, and in the children of a new card through `bare`. On a name that occurs in both sources,
  // `placeFields` wins.
  const fields = { ...cardFields(), ...placeFields() };
  // Strips the description from each field for use in `children`, whose own description says that
  // the fields are the same; this keeps the schema from repeating those texts. `{ type: 'string',
  // description: '…' }` becomes `{ type: 'string' }`. The rest pattern copies, so `fields` keeps
  // its descriptions, and descriptions deeper inside a field stay.
  const bare = Object.fromEntries(Object.entries(fields).map(([name, { description: _, ...field }]) => [name, field]));
  // `more_quotes` goes to both card tools, `part_excerpts` only to `update_card`.
  const { more_quotes, part_excerpts } = partFields();
  // A child is made of `bare` alone and has no `children` field, so one call can hang just one
  // level below the new card. Deeper trees take further calls, with the new card as `parent`.
  return [
    {
      name: 'create_card',
      label: tx('提议新卡片'),
      description: mt(
        '提议一张新卡片，可以连同它的下级卡片。内容来自原文的要带上 quote 和 page；source 不传就是用户打开的原文。返回卡片和节点的编号，以及原句有没有找到。',
        'Propose a new card, with the cards below it if you like. A card that comes from a source needs its quote and page; source defaults to the one the user has open. Answers with the ids of card and node, and whether the quote was found.',
      ),
      parameters: parameters(
        {},
        {
          ...fields,
          more_quotes,
          children: list(
            parameters({}, bare),
            mt('挂在它下面的卡片，字段相同', 'Cards to hang below it, with the same fields'),
          ),
          parent: node('挂在哪里，不传就是根节点', 'Where to hang it, by default under the root'),
          position: position(),
          map: map(),
        },
      ),
    },
    {
      name: 'update_card',
      label: tx('提议修改卡片'),
      description: mt(
        '提议修改一张卡片，或改正你刚提议的卡片。只传要改的字段：传了的会整个替换（空字符串或空列表就是清空）；要保留原来的笔记就用 append_note。传 quote 可以补上或更换它在原文里的位置。',
        'Propose a change to a card, or correct one you have just proposed. Pass only the fields to change: each is replaced whole (an empty text or list clears it); use append_note to keep the note that is there. A quote gives the card a place in its source, or a new one.',
      ),
      parameters: parameters(
        { card: card() },
        {
          ...fields,
          append_note: text(mt('接在笔记后面的话', 'Text to add at the end of the note')),
          more_quotes,
          part_excerpts,
        },
      ),
    },
    {
      name: 'move_node',
      label: tx('提议移动卡片'),
      description: mt(
        '提议把一个节点连同它下面的节点，挪到同一张脑图的另一个节点下，或者调整它的顺序。',
        'Propose to move a node, with all below it, under another node of the same map, or to change its order.',
      ),
      parameters: parameters(
        { node: node('挪哪个', 'What to move'), parent: node('新的上级', 'Its new parent') },
        { position: position(), map: map() },
      ),
    },
    {
      name: 'delete_node',
      label: tx('提议删除卡片'),
      description: mt(
        '提议删除一个节点和它下面的全部节点；别的脑图没用到的卡片会一起删掉，要留的先用 move_node 挪走。用在你刚提议的卡片上，就是撤回那条提议。',
        'Propose to delete a node and everything below it; cards that no other map shows go with it, so first move away what should stay. Used on a card you have just proposed, it withdraws that proposal.',
      ),
      parameters: parameters({ node: node('删哪个', 'What to delete') }, { map: map() }),
    },
  ];
}

/** The reading assistant's card tools, which the page runs. A subagent gets only those that read. */
export const readingToolDefs = (sub = false): ReadingToolDef[] => (sub ? reading() : [...reading(), ...proposing()]);
