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

/** The sections whose heading holds the query, with their subsections; else the list of headings. */
export function guideSection(guide: string, section = ''): string {
  const query = section.trim();
  if (!query) return guide;
  const headings = headingsOf(guide);
  const sections: string[] = [];
  let end = 0;
  for (const { line, level, start } of headings) {
    if (start < end || !line.toLowerCase().includes(query.toLowerCase())) continue;
    end = headings.find((next) => next.start > start && next.level <= level)?.start ?? guide.length;
    sections.push(guide.slice(start, end).trim());
  }
  if (sections.length > 0) return sections.join('\n\n');
  return [
    mt(
      `使用说明里没有标题含「${query}」的一节。全部标题：`,
      `The user guide has no section whose heading contains "${query}". All headings:`,
    ),
    ...headings.map(({ line, level }) => '  '.repeat(level - 2) + line.slice(level + 1)),
  ].join('\n');
}
