import { type JsonRecord, parseJson, recordOf } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import type { NotionAnswer, NotionIO, NotionTool } from './io.ts';

/** Notion allows three requests a second. */
const SPACING_MS = 340;
const LIMITED_ATTEMPTS = 8;
const TRANSIENT_ATTEMPTS = 3;

const RATE_LIMITED = /rate.?limit|\b429\b|too many requests/i;
const TRANSIENT = /timed? ?out|ECONN|EAI_AGAIN|fetch failed|socket|network|closed|\b50[0234]\b|not respond|没有响应/i;

/** Whole names, so that no tool that writes can be taken for one of these. */
const ROLES = {
  fetch: /^fetch$/,
  privateList: /^(list|get)-private(-pages)?$/,
  sharedList: /^(list|get)-shared(-pages)?$/,
  search: /^search$/,
  teams: /^(list|get)-team(space)?s$/,
  rows: /^query-(data-sources?|database)$/,
};

export type Role = keyof typeof ROLES;

/** The connector itself did not answer, as opposed to refusing one page. */
export class NoAnswer extends Error {}

export const dataOf = ({ structured, text }: NotionAnswer): unknown => structured ?? parseJson(text);

/** Seconds that a limited call is to wait, null when none are named, and nothing for a call that was not limited. */
function retryTime({ text, structured, isError }: NotionAnswer): number | null | undefined {
  const error = recordOf(recordOf(structured).error);
  if (error.code !== 'rate_limited' && !(isError && RATE_LIMITED.test(text))) return undefined;
  const said = recordOf(parseJson(text));
  const named = [error, recordOf(said.error), said].map((each) => each.retry_after_seconds).find((n) => n != null);
  const seconds = Number(named ?? /retry[ _-]after\D{0,20}(\d+(?:\.\d+)?)/i.exec(text)?.[1]);
  return Number.isFinite(seconds) ? seconds : null;
}

/** The connector's reading tools by what they do, called one after another and no faster than Notion allows. */
export function createCalls(io: NotionIO, signal?: AbortSignal) {
  const roleName = ({ name }: NotionTool) =>
    name
      .toLowerCase()
      .replaceAll('_', '-')
      .replace(/^notion-/, '');
  const toolFor = (role: Role) => io.tools.find((tool) => ROLES[role].test(roleName(tool)));
  const fieldsOf = (role: Role) => Object.keys(recordOf(toolFor(role)?.inputSchema.properties));
  if (!toolFor('fetch')) throw new Error(tx('Notion 连接器没有提供读取页面的工具'));
  let lastStart = 0;

  async function notionCall(role: Role, args: object): Promise<NotionAnswer> {
    for (let attempt = 0; ; attempt++) {
      const early = lastStart + SPACING_MS - Date.now();
      if (early > 0) await io.sleep(early, signal);
      signal?.throwIfAborted();
      lastStart = Date.now();
      let thrown: Error | undefined;
      const answer = await io.call(toolFor(role)?.name ?? role, args, signal).catch((error: Error) => {
        thrown = error;
        return { text: error.message, isError: true };
      });
      signal?.throwIfAborted();
      const seconds = retryTime(answer);
      if (seconds !== undefined && attempt < LIMITED_ATTEMPTS) {
        await io.sleep(1000 * (seconds === null ? Math.min(2 ** attempt, 60) : seconds + 0.5), signal);
      } else if (thrown && TRANSIENT.test(answer.text) && attempt < TRANSIENT_ATTEMPTS) {
        await io.sleep(1000 * 2 ** attempt, signal);
      } else if (thrown) {
        // A code below -32001 is the server's own refusal of this request.
        throw Number((thrown as { code?: unknown }).code) < -32001 ? thrown : new NoAnswer(answer.text);
      } else if (answer.isError || seconds !== undefined) throw new Error(answer.text.slice(0, 400) || 'error');
      else return answer;
    }
  }

  return {
    call: notionCall,
    has: (role: Role): boolean => toolFor(role) !== undefined,
    fieldsOf,
    /** Those of the arguments that the tool knows. */
    known: (role: Role, args: JsonRecord): JsonRecord =>
      Object.fromEntries(Object.entries(args).filter(([name]) => fieldsOf(role).includes(name))),
    cursorField: (role: Role) =>
      ['cursor', 'start_cursor', 'next_cursor'].find((each) => fieldsOf(role).includes(each)),
  };
}

export type Calls = ReturnType<typeof createCalls>;
