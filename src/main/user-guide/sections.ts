import { mt } from '@lumivane/core/i18n';

interface Heading {
  line: string;
  level: number;
  /** Where it begins in the guide. */
  start: number;
}

/** Those of levels 2 to 4. What looks like one inside a code block is none. */
const headingsOf = (guide: string): Heading[] =>
  [...guide.matchAll(/^```[\s\S]*?^```|^(#{2,4}) .*/gm)].flatMap(({ 0: line, 1: marks, index }) =>
    marks ? [{ line, level: marks.length, start: index }] : [],
  );

/** The sections whose heading holds all the words, with their subsections; else the list of headings. */
export function guideSection(guide: string, section = ''): string {
  const headings = headingsOf(guide);
  if (headings.length === 0) return guide;
  const words = section.toLowerCase().split(/\s+/).filter(Boolean);
  const sections: string[] = [];
  let end = 0;
  for (const { line, level, start } of words.length > 0 ? headings : []) {
    if (start < end || !words.every((word) => line.toLowerCase().includes(word))) continue;
    end = headings.find((next) => next.start > start && next.level <= level)?.start ?? guide.length;
    sections.push(guide.slice(start, end).trim());
  }
  if (sections.length > 0) return sections.join('\n\n');
  return [
    ...(words.length > 0 ? [mt(`没有标题里带“${section}”的章节。`, `No heading contains "${section}".`)] : []),
    mt('使用说明有这些章节，用 section 选一个：', 'The guide has these sections; choose one with section:'),
    ...headings.map(({ line }) => line),
  ].join('\n');
}
