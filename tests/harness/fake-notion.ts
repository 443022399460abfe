/*
 * Answers the calls of a Notion connector from fixed data, so that a test can walk a workspace
 * from its lists down to pages and files. The list, search and query tools hand out URLs, and
 * `notion-fetch` turns such a URL back into a page. What links them is a digit: it fills the whole
 * id, so the last character of an id or URL is enough to find the page.
 */
import type { FakeTool } from './mcp-servers.ts';

export const notionUrl = (digit: string): string => `https://www.notion.so/${digit.repeat(32)}`;

const child = (digit: string, title: string, kind = 'page') =>
  `<${kind} url="{{${notionUrl(digit)}}}">${title}</${kind}>`;

function page(digit: string, title: string, content: string, properties = {}) {
  const head = `<page url="{{${notionUrl(digit)}}}">\n<properties>\n${JSON.stringify({ title, ...properties })}\n</properties>`;
  return { title, text: `Here is the page:\n${head}\n<content>\n${content}\n</content>\n</page>` };
}

/**
 * A small workspace behind tools like those of Notion's connector. Its files are at `files`; `onFetch` hears the digit
 * that each page's id repeats, and may hold or fail the answer.
 */
export function fakeNotion(files: string, onFetch: (digit: string) => unknown = () => {}): Record<string, FakeTool> {
  // Page 2 has a title with a path in it and two PDFs whose names differ only in case; its image
  // source `held` is a key into `references`. Page 4 repeats a tag and leaves a property empty.
  // Digit 7 is listed for a team but has no entry, so fetching it returns undefined.
  const pages: Record<string, object> = {
    1: {
      ...page(
        '1',
        'Travel',
        `<callout icon="💡">\n\tRead <mention-page url="${notionUrl('4')}"/> first.\n</callout>\n<image source="${files}/map.png">Map</image>\n${child('2', 'Japan')}\n${child('3', 'Books', 'database')}\n<unknown url="${notionUrl('9')}"/>`,
      ),
      truncated: true,
      unknown_block_ids: ['9'.repeat(32)],
    },
    2: {
      ...page(
        '2',
        '../Japan',
        `<image source="held"/>\n<pdf source="${files}/a/ticket.pdf"/>\n<pdf source="${files}/b/Ticket.pdf"/>`,
      ),
      references: { held: `${files}/fuji` },
    },
    3: {
      title: 'Books',
      text: `<database url="{{${notionUrl('3')}}}">\n<data-sources>\n<data-source url="{{collection://${'d'.repeat(32)}}}">\n</data-source>\n</data-sources>\n</database>`,
    },
    4: page('4', 'Snow', 'Cold.', { Name: 'Snow', Tags: 'a, b, a', Year: 1948, Empty: '' }),
    5: page('5', 'Rain', 'Wet.'),
    6: page('6', 'Recipes', `Rice, as in <mention-page url="${notionUrl('4')}"/>.`),
    9: page('9', '', 'The end.'),
  };
  const hit = (digit: string, title: string, more = {}) => ({ url: notionUrl(digit), title, ...more });
  return {
    'notion-fetch': {
      fields: ['id'],
      async run({ id = '' }) {
        // Awaited before the lookup, so a pending promise holds the answer and a rejection fails
        // the call.
        await onFetch(id.slice(-1));
        return pages[id.slice(-1)];
      },
    },
    'notion-list-private-pages': {
      fields: ['cursor'],
      // The first answer is an object with a cursor, the second a bare list without one.
      run: ({ cursor }) =>
        cursor ? [hit('6', 'Recipes')] : { results: [hit('1', 'Travel', { icon: '✈️' })], nextCursor: 'c' },
    },
    'notion-get-teams': { run: () => ({ joinedTeams: [{ id: 'team' }] }) },
    'notion-search': {
      fields: ['query', 'teamspace_id'],
      run: ({ teamspace_id: team }) => ({
        results: team ? [hit('7', '')] : [hit('1', 'Travel'), hit('2', 'Japan', { parent: { type: 'page_id' } })],
      }),
    },
    'notion-query-data-sources': {
      fields: ['data_source_url', 'start_cursor'],
      // Any non-empty cursor gets the last row, whose title stands in the column `Book`.
      run: ({ start_cursor: cursor }) =>
        cursor
          ? { results: [{ url: notionUrl('5'), Book: 'Rain' }] }
          : { results: [hit('4', 'Snow')], has_more: true, next_cursor: 'c' },
    },
  };
}
