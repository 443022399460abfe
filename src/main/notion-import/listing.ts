/*
 * Reads replies of Notion's tools into a list of top-level picks and into the rows of a data
 * source. The small readers at the top accept several field names for the same thing. Listing
 * collects hits from the lists and from searches in one map by id, and drops nested ones at the
 * end; rows go to the caller as each reply arrives.
 */
import type { NotionPick } from '@lumivane/core/channels';
import { isRecord, type JsonRecord, listOf, recordOf, textOf } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { type Calls, createCalls, dataOf, type Role } from './calls.ts';
import type { NotionIO } from './io.ts';
import { notionId, pageAddress, propertyValue, unwrap } from './markup/index.ts';

const PAGE_SIZE = 100;
const MAX_LIST_CALLS = 200;
const MAX_ROW_CALLS = 1000;

export const untitled = (): string => tx('无标题');
/**
 * Rich text comes in pieces that are joined without a gap: plain texts "Road" and "map" give
 * "Roadmap".
 */
export const titleOf = (value: unknown): string => [propertyValue(value) ?? ''].flat().join('').trim();
export const idOf = ({ url, id }: JsonRecord) => notionId(textOf(url)) ?? notionId(textOf(id));

const cursorOf = (data: unknown) => textOf(recordOf(data).nextCursor ?? recordOf(data).next_cursor);

function entriesOf(data: unknown): JsonRecord[] {
  const { results, pages, items } = recordOf(data);
  return listOf(Array.isArray(data) ? data : (results ?? pages ?? items)).filter(isRecord);
}

function hitOf(entry: JsonRecord): { pick: NotionPick; nested: boolean } | undefined {
  const id = idOf(entry);
  // An entry that names no type counts as a page. The test below drops a type such as user, and
  // data_source becomes a database.
  const type = textOf(entry.type ?? entry.object) || 'page';
  if (!id || !/page|database|data[_-]source/i.test(type)) return undefined;
  const url = unwrap(textOf(entry.url));
  const parent = recordOf(entry.parent);
  const pick: NotionPick = {
    id,
    url: /^https?:/.test(url) ? url : pageAddress(id),
    title: (typeof entry.title === 'string' ? entry.title.trim() : titleOf(entry.title ?? entry.name)) || untitled(),
    kind: /data/i.test(type) ? 'database' : 'page',
    icon: textOf(propertyValue(entry.icon)) || undefined,
  };
  // A parent of type page_id or block_id makes the entry nested, one of type workspace does not.
  return { pick, nested: /page|database|block/.test(textOf(parent.type)) && !parent.workspace };
}

/** The pages and databases at the top of the user's private pages, shared pages and teamspaces. */
export async function listNotionTop(io: NotionIO, signal?: AbortSignal): Promise<NotionPick[]> {
  const calls = createCalls(io, signal);
  const hits = new Map<string, { pick: NotionPick; nested: boolean }>();
  let failure: unknown;

  // A rejected call is remembered and yields undefined, so the other sources are still asked. An
  // abort ends the whole listing instead.
  const ask = (role: Role, args: object) =>
    calls.call(role, args).then(dataOf, (error) => {
      signal?.throwIfAborted();
      failure = error;
    });

  async function gather(role: Role, args: object): Promise<unknown> {
    const data = await ask(role, args);
    // The first hit for an id stays, so a later search can't change its title or its nested flag.
    for (const hit of entriesOf(data).map(hitOf)) if (hit && !hits.has(hit.pick.id)) hits.set(hit.pick.id, hit);
    return data;
  }

  for (const role of (['privateList', 'sharedList'] as const).filter(calls.has)) {
    const seen = new Set<string>();
    // The empty cursor asks for the first page. A reply without a next cursor brings it back, and
    // as it is in the set by then, the loop ends; a repeated cursor ends it likewise.
    for (let cursor = ''; !seen.has(cursor) && seen.size < MAX_LIST_CALLS; ) {
      seen.add(cursor);
      // An empty cursor spreads to nothing, so the first call carries no cursor field.
      const from = cursor && { [calls.cursorField(role) ?? 'cursor']: cursor };
      cursor = cursorOf(await gather(role, { ...calls.known(role, { limit: PAGE_SIZE }), ...from }));
    }
  }
  if (calls.has('search')) {
    const search = { query: '', ...calls.known('search', { query_type: 'internal' }) };
    await gather('search', search);
    const byTeam = calls.has('teams') && calls.fieldsOf('search').includes('teamspace_id');
    const { joinedTeams, teams, results, otherTeams } = recordOf(byTeam && (await ask('teams', {})));
    for (const { id } of [...listOf(joinedTeams ?? teams ?? results), ...listOf(otherTeams)].filter(isRecord)) {
      if (id) await gather('search', { ...search, teamspace_id: id });
    }
  }
  // A workspace that could not be read is not an empty one.
  if (hits.size === 0 && failure) throw failure;
  // Nested hits are kept until here, so a workspace where only those were found gives an empty
  // list and not the failure.
  return [...hits.values()].flatMap(({ pick, nested }) => (nested ? [] : pick));
}

/** Hands over a data source's rows as they come, and tells whether they were all. */
export async function databaseRows(calls: Calls, source: string, take: (row: JsonRecord) => void): Promise<boolean> {
  // A search stands in for the row query. It is a single reply that can't show whether it held
  // everything, hence false.
  if (!calls.has('rows')) {
    if (!calls.fieldsOf('search').includes('data_source_url')) return false;
    entriesOf(dataOf(await calls.call('search', { query: '', data_source_url: source }))).forEach(take);
    return false;
  }
  const fields = calls.fieldsOf('rows');
  const cursorField = calls.cursorField('rows');
  // When the tool declares no fields, the source goes under url and the limit is sent all the
  // same.
  const query = {
    ...calls.known('rows', { mode: 'rows' }),
    [fields.includes('data_source_url') ? 'data_source_url' : 'url']: source,
    ...((fields.includes('limit') || fields.length === 0) && { limit: PAGE_SIZE }),
  };
  let [from, received]: [JsonRecord, number] = [{}, 0];
  for (let made = 0; made < MAX_ROW_CALLS; made++) {
    const data = recordOf(dataOf(await calls.call('rows', { ...query, ...from })));
    const given = data.results ?? data.rows;
    if (!Array.isArray(given)) return false;
    given.filter(isRecord).forEach(take);
    // Counts entries that were not records too, as the offset is a position among all that was
    // given: after two replies of 100 it is 200.
    received += given.length;
    if (data.has_more !== true && data.hasMore !== true) return true;
    const cursor = cursorOf(data);
    // A cursor equal to the last one would fetch the same rows again, so the offset is tried
    // instead, and without either the loop stops.
    if (cursorField && cursor && cursor !== from[cursorField]) from = { [cursorField]: cursor };
    else if (fields.includes('offset') && given.length > 0) from = { offset: received };
    else break;
  }
  // The rows so far have been handed over, but more were announced.
  return false;
}
