/*
 * Declares the tools with which a model looks at the library and at the window: finding and
 * reading cards, outlining a map, opening something, taking a picture. Each declaration pairs what
 * the model reads, the description and parameter texts from `mt`, with a label from `tx` and in
 * some cases a `detail` built from the call's arguments. These texts sit in functions, so they are
 * made when asked for and not at import. None of the declarations passes `write`, the field by
 * which `appToolsForBots` tells changing tools from looking ones. The descriptions name other
 * tools literally, so renaming a tool means editing those texts too.
 */
import { mt, tx } from '@lumivane/core/i18n';
import { choice, number, parameters, text, texts } from '../tool-schema/index.ts';
import { appTool, dotted, items, mapArguments, setArgument } from './decl.ts';

/**
 * For the two tools that search, where leaving out the collection means the whole library. Tools
 * that work within one collection take `setArgument()` instead.
 */
const everywhere = () =>
  text(mt('只在这个集合里找；不传就找整个书库', 'Only this collection; by default the whole library'));
/**
 * The default of 20 is only told to the model here; whatever runs the tool has to apply the same
 * number. `searchNotes` words its own limit because its default is 10, with 30 as the most.
 */
const limit = () => number(mt('最多几条，默认 20', 'Most results, 20 by default'));

export const state = appTool({
  name: 'app_state',
  label: () => tx('查看书库'),
  description: () =>
    mt(
      '列出用户书库里的集合（各有多少原文、卡片和脑图），以及窗口里现在打开的集合、原文、页码、脑图和选中的卡片。不知道集合叫什么，或者用户说“这篇”“这张卡片”时，先调用它。',
      'List the collections of the user\'s library (with their numbers of sources, cards and maps) and what the window has open: collection, source, page, map and selected card. Call it first when you do not know a collection\'s name, or the user says "this paper" or "this card".',
    ),
  parameters: () => parameters({}),
});

export const searchNotes = appTool({
  name: 'app_search_notes',
  label: () => tx('搜索笔记'),
  description: () =>
    mt(
      '在整个书库里找一个话题：卡片，和 PDF、Word、电子书、笔记等原文的正文。最相关的在前，附上命中的片段和出处。按关键词匹配，有一个词对上就算；用户打开了「按意思搜」时也按意思匹配。',
      'Look for a topic in the whole library: in cards, and in the text of PDFs, Word files, e-books, notes and other sources. Best first, with the matching passage and where it stands. It matches keywords, of which one is enough, and meaning too when the user has turned semantic search on.',
    ),
  parameters: () =>
    parameters(
      { query: text(mt('几个关键词，或一句话', 'A few keywords, or a sentence')) },
      {
        set: everywhere(),
        limit: number(mt('最多几条，默认 10，最多 30', 'Most results: 10 by default, 30 at most')),
        mode: choice(
          ['hybrid', 'semantic', 'keyword'],
          mt('默认 hybrid：按意思和关键词一起', 'hybrid by default: meaning and keywords together'),
        ),
      },
    ),
  // `set` may be left out of a call, so it can be undefined here.
  detail: ({ query, set }) => dotted(query, set),
});

/**
 * Stricter than `searchNotes`: there one matching keyword is enough, while here every word of the
 * query and every other condition must hold.
 */
export const findCards = appTool({
  name: 'app_find_cards',
  label: () => tx('查找卡片'),
  description: () =>
    mt(
      '列出满足所有条件的卡片，每张一行，带卡片 id。不给条件就列出集合里的卡片。要看全文用 app_read_cards。',
      'List the cards that meet every condition given, one line each with its card id. Without conditions it lists the cards of a collection. Read their full text with app_read_cards.',
    ),
  parameters: () =>
    parameters(
      {},
      {
        query: text(
          mt('每个词都要出现在标题、摘录、笔记或标签里', 'Words that must all occur in title, excerpt, note or tags'),
        ),
        set: everywhere(),
        tag: text(mt('带这个标签', 'With this tag')),
        source: text(mt('摘自文件名里有这段文字的原文', 'Taken from a source whose file name contains this')),
        limit: limit(),
      },
    ),
  // Shows each condition that narrows the search; `limit` is left out because it does not change
  // what is looked for.
  detail: ({ query, tag, source, set }) => dotted(query, tag, source, set),
});

export const readCards = appTool({
  name: 'app_read_cards',
  label: () => tx('阅读卡片'),
  description: () =>
    mt(
      '读卡片的全文：摘录、合并段、笔记、标签、出处，以及它在哪些脑图里。大纲和查找结果里的文字是截短的；引用或修改一张卡片之前先读它。',
      'Read cards in full: excerpt, merged parts, note, tags, source and the maps that hold them. Outlines and search results show shortened text, so read a card before you quote or change it.',
    ),
  // A card may be named by id or by whole title, so whatever resolves `cards` has to accept both
  // forms, even mixed in one list.
  parameters: () =>
    parameters(
      { cards: texts(mt('卡片 id（card:…）或完整的标题', 'Card ids (card:…) or whole titles')) },
      { set: setArgument() },
    ),
  // The arguments come from the model, so the count is taken from `items(cards)` and not from
  // `cards` itself.
  detail: ({ cards }) => tx('{n} 张卡片', { n: items(cards).length }),
});

/**
 * The two ids in a line are not interchangeable: a card keeps one card id, but its node id belongs
 * to its place in this one map.
 */
export const mapOutline = appTool({
  name: 'app_map_outline',
  label: () => tx('查看脑图大纲'),
  description: () =>
    mt(
      '把一张脑图列成缩进的大纲。每行有节点 id（卡片在这张脑图里的位置，用来添加、移动和删除）和卡片 id（卡片本身，用来读和改）。',
      "Show a map as an indented outline. Each line has a node id (the card's place in this map, for adding, moving and deleting) and a card id (the card itself, for reading and changing).",
    ),
  parameters: () => parameters({}, mapArguments()),
  detail: ({ set, map }) => dotted(set, map),
});

/**
 * It changes no data and so has no `write`, yet it moves the user's window. The write filter alone
 * would let bots have it, which is why `NOT_FOR_BOT` names it.
 */
export const open = appTool({
  name: 'app_open',
  label: () => tx('在窗口里打开'),
  description: () =>
    mt(
      '把窗口切到阅读模式，显示一个集合、一份原文的某一页、一张脑图或一张卡片；什么都不传就显示书架。这会让用户离开对话的界面，所以只在用户想看的时候用；读写书库都不需要先打开。只传 map（和 set）时，脑图开在对话旁边，用户不用离开：做好一张脑图后可以这样给用户看。',
      'Switch the window to reading and show a collection, a page of a source, a map or a card; with no argument, the shelf. This takes the user away from the conversation, so use it only when they want to see something: reading and changing the library need nothing to be open. With only map (and set), the map opens beside the conversation and the user stays: a good way to show one that you have made.',
    ),
  parameters: () =>
    parameters(
      {},
      {
        ...mapArguments(),
        source: text(mt('原文的文件名', 'File name of a source')),
        page: number(mt('原文的第几页（或第几节），从 1 数起', 'Page (or section) of the source, from 1')),
        card: text(mt('选中这张卡片，并跳到它在原文里的位置', 'Select this card and jump to its place in the source')),
        view: choice(
          ['read', 'split', 'map', 'note'],
          mt('只看原文、原文和脑图并排、只看脑图、大纲', 'Source only, source beside map, map only, outline'),
        ),
      },
    ),
  // A call that gives only `card`, `page` or `view` leaves all three of these undefined.
  detail: ({ set, source, map }) => dotted(set, source, map),
});

/**
 * Kept from bots through `NOT_FOR_BOT`, like `open`, since it shows what the user has on screen.
 */
export const screenshot = appTool({
  name: 'app_screenshot',
  label: () => tx('给窗口截图'),
  description: () =>
    mt(
      '给 Lumivane 自己的窗口截一张图，看用户现在看到的样子。只在外观要紧的时候用；内容用别的 app_ 工具读，更全也更省。',
      "Take a picture of Lumivane's own window, as the user sees it now. Use it only when looks matter; the other app_ tools read content more completely and more cheaply.",
    ),
  parameters: () => parameters({}),
});
