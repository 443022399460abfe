/**
 * Works out which Han characters are Chinese and which Japanese, and wraps them in spans with that
 * language. A text is cut into segments at separators and at borders between Han characters and
 * kana. Segments that hold their own evidence get a language first, the other Han segments take it
 * from their neighbours, and brackets and punctuation follow the words beside them. For a page,
 * the text nodes of one block are judged as one text, and the result is dealt back to each node by
 * code points.
 */
export type HanLang = 'zh' | 'ja';

const han = /[\p{Script=Han}々〆]/u;
/**
 * The long vowel mark is listed by itself because Unicode gives it no kana script.
 */
const kana = /[\p{Script=Hiragana}\p{Script=Katakana}ー]/u;
const opening = /[([{<（［｛〈《「『【〔“‘]/u;
const separator = /[\s,.;:!?()[\]{}<>"'、。，．；：！？・…—（）［］｛｝〈〉《》「」『』【】〔〕“”‘’]/u;

/** Characters that only Chinese writes, and some that only Japanese does. */
const onlyChinese =
  /[这们为说时对过还问题间门开关东车马鸟鱼风飞见贝页长书习乐气汉语读讲记计议论设许证评词译诗请课谁调谈谢饭馆钱铁钟银错镜难雾顾颜类颗额验两严丽举义买亏产亲仅从仓仪价众优传伤伦伪儿兰兴养击划则刚创动务劳势协单卖卫历压发变听启吗员呢吧啊哪您你她它咱么這們說嗎麼沒]/u;
const onlyJapanese =
  /[込働峠畑辻榊枠笹匂塀搾栃俣凧凪匁喰噺圷姫嬢帰広徳悪戻択拝拡掲摂撃斎曽桜検楽様権歓歩歯歳毎気沢浄涙渇渋渓満滝瀬焼犠猟獣産畳砕稲穂竜粋粛経続緑縄繊聴脳臓舎艶荘薫薬蔵処覚観訳読謡豊賎転辺逓遅郷鉄鉱銭錬閲関陥険隠雑霊頼顔駅駆騒験髪髄鶏黒黙齢円売図団対応実発変]/u;

interface Segment {
  from: number;
  to: number;
  lang?: HanLang;
  han: boolean;
  /** A separator: whether it opens something. */
  opens?: boolean;
}

/**
 * Kana in the segment or right beside it outweighs the character lists, so `漢字` before `か` is
 * Japanese although neither list has those characters.
 */
function languageOf(text: string, before: string, after: string): HanLang | undefined {
  if (kana.test(text) || kana.test(before) || kana.test(after)) return 'ja';
  if (onlyChinese.test(text)) return 'zh';
  return onlyJapanese.test(text) ? 'ja' : undefined;
}

/** Cuts the characters at separators and where Han characters meet kana. */
function cutSegments(chars: readonly string[]): Segment[] {
  const segments: Segment[] = [];
  let from = 0;
  let last = '';
  // Ends the segment that is open, if it holds anything, and starts the next at `to`.
  const close = (to: number): void => {
    if (to > from) {
      const text = chars.slice(from, to).join('');
      const lang = languageOf(text, chars[from - 1] ?? '', chars[to] ?? '');
      segments.push({ from, to, han: han.test(text), ...(lang && { lang }) });
    }
    from = to;
  };
  chars.forEach((char, at) => {
    if (separator.test(char)) {
      close(at);
      segments.push({ from: at, to: at + 1, han: false, opens: opening.test(char) });
      from = at + 1;
      last = '';
      return;
    }
    // Letters and digits have no kind. They cause no cut, and `last` still remembers the kind
    // before them.
    const kind = han.test(char) ? 'H' : kana.test(char) ? 'C' : '';
    if (kind && last && kind !== last) close(at);
    last = kind || last;
  });
  close(chars.length);
  return segments;
}

/** Whether each character of a text, counted by code points, belongs to Chinese or Japanese; most need no mark. */
export function hanLangRuns(text: string): (HanLang | undefined)[] {
  const chars = [...text];
  const segments = cutSegments(chars);
  const written = segments.filter((segment) => segment.han);
  // Going forward, a segment without a language takes that of the one before it. Only those ahead
  // of the first clue are left, and the way back fills them: in `山川、这里` the first word becomes
  // Chinese from the second. With no clue at all, they stay undefined.
  let near: HanLang | undefined;
  for (const segment of written) {
    segment.lang ??= near;
    near = segment.lang;
  }
  for (const segment of written.toReversed()) {
    segment.lang ??= near;
    near = segment.lang;
  }
  segments.forEach((segment, at) => {
    if (segment.opens === undefined) return;
    // An opening sign looks ahead and other separators look back, to the nearest segment with Han
    // characters.
    const beside = segment.opens ? segments.slice(at + 1) : segments.slice(0, at).reverse();
    const lang = beside.find((other) => other.han)?.lang;
    if (lang) segment.lang = lang;
  });
  const languages: (HanLang | undefined)[] = new Array(chars.length).fill(undefined);
  for (const { from, to, lang, han: holdsHan } of segments) {
    // Longer runs of kana need no mark. A single one is marked too, which keeps `行く` in one span.
    if (lang && (holdsHan || to - from === 1)) languages.fill(lang, from, to);
  }
  return languages;
}

const excluded = 'pre, code, .katex, .tex-wait, svg, [lang]';
const block = 'p, li, td, th, h1, h2, h3, h4, h5, h6, blockquote, div, dt, dd, summary, figcaption';

/**
 * Marks Chinese and Japanese words below `root` with their language, so that each shows its own forms of characters.
 * Without Japanese there is nothing to tell apart.
 */
export function tagHanLang(root: Element | DocumentFragment): void {
  if (!kana.test(root.textContent ?? '')) return;
  // All nodes are gathered before any is replaced, so the walk isn't disturbed by the new spans.
  const groups = new Map<Node, Text[]>();
  const nodes = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
  while (nodes.nextNode()) {
    const node = nodes.currentNode as Text;
    const parent = node.parentElement;
    const inside = parent?.closest(excluded);
    // An excluded element counts only below `root`; if `root` is one itself or lies in one, its
    // text is still marked.
    if (!node.data || (inside && inside !== root && root.contains(inside))) continue;
    // Text in inline elements shares the group of its block, so `行` in bold still meets the kana
    // around it.
    const key = parent?.closest(block) ?? root;
    const group = groups.get(key);
    if (group) group.push(node);
    else groups.set(key, [node]);
  }
  for (const group of groups.values()) {
    const text = group.map((node) => node.data).join('');
    if (!han.test(text)) continue;
    const languages = hanLangRuns(text);
    let at = 0;
    for (const node of group) {
      // Counts code points, as `hanLangRuns` does. `data.length` counts a rare character as two
      // and would shift the languages of all that follows.
      const length = [...node.data].length;
      markNode(node, languages.slice(at, at + length));
      at += length;
    }
  }
}

function markNode(node: Text, languages: readonly (HanLang | undefined)[]): void {
  if (!languages.some(Boolean)) return;
  const chars = [...node.data];
  const pieces = document.createDocumentFragment();
  for (let from = 0; from < chars.length; ) {
    const lang = languages[from];
    let to = from + 1;
    // Neighbours with the same language go into one piece; those without one become plain text
    // again.
    while (to < chars.length && languages[to] === lang) to++;
    const text = chars.slice(from, to).join('');
    if (lang) {
      const marked = document.createElement('span');
      marked.lang = lang;
      marked.textContent = text;
      pieces.append(marked);
    } else pieces.append(text);
    from = to;
  }
  node.replaceWith(pieces);
}
