/*
 * Keeps an append-only record in one file per month, where each new line is chained by a hash to
 * the one before. Appending takes the last line from memory or from the end of the file, chains a
 * whole batch onto it and remembers the new end only once the write succeeded. Verification walks
 * the months in order and stops at the first break, reusing earlier results for files whose size
 * and time are unchanged. Listing reads the same files from the newest month backwards.
 */
import { hash } from 'node:crypto';
import { statSync } from 'node:fs';
import { open, stat } from 'node:fs/promises';
import { chainLine, parseLine, verifyLines } from '@lumivane/ai/bots/audit';
import type { AuditCheck, AuditEvent, AuditSink } from '@lumivane/ai/bots/ports';
import { BOT_MAX } from '@lumivane/core/bots';
import { gathered, inOrder } from '../../save/index.ts';
import { inFolder, monthFile, monthOf, monthsIn, readRows, readText } from './files.ts';

const CHUNK = 64 * 1024;
/**
 * Searched for as a byte: in UTF-8 it is never part of a longer character, so a character cut by a
 * chunk border is decoded only after its line is whole again.
 */
const LINE_FEED = 10;

/** The last line that a new one can follow, read from the end, since a month may have tens of megabytes. */
async function lastGoodLine(file: string): Promise<string | null> {
  const handle = await open(file, 'r');
  try {
    let end = (await handle.stat()).size;
    // Holds the bytes before the earliest line feed seen so far. They may be the end of a line
    // that starts in the previous chunk, so they are joined to it.
    let carried: Buffer = Buffer.alloc(0);
    while (end > 0) {
      const start = Math.max(0, end - CHUNK);
      const { buffer } = await handle.read(Buffer.alloc(end - start), 0, end - start, start);
      let text: Buffer = Buffer.concat([buffer, carried]);
      // Walks back line by line. With 'A', 'B' and a half-written 'C' at the end, 'C' fails to
      // parse and is cut off, then 'B' is returned.
      for (let at = text.lastIndexOf(LINE_FEED); at >= 0; at = text.lastIndexOf(LINE_FEED)) {
        const line = text.subarray(at + 1).toString();
        if (parseLine(line)) return line;
        text = text.subarray(0, at);
      }
      carried = text;
      end = start;
    }
    // The first line has no line feed before it, so the loop never tests it. Null means that no
    // line can be followed.
    const first = carried.toString();
    return parseLine(first) ? first : null;
  } finally {
    await handle.close();
  }
}

const sha256 = (line: string): string => hash('sha256', line);

/** The last lines that this process knows of, by file. Somebody who changes the end of one is found out by it. */
const tails = new Map<string, string | null>();

const append = gathered<AuditEvent>(async (writing, file, events) => {
  // A missing or empty file starts a new chain, whatever is remembered of it.
  const isEmpty = !statSync(file, { throwIfNoEntry: false })?.size;
  // Null says that there is no line to follow, undefined that nobody has looked yet. Only the
  // second leads to reading the file.
  const known = isEmpty ? null : tails.get(file);
  const former = known === undefined ? await lastGoodLine(file) : known;
  let last = former;
  // With T as the last line, the first event is chained to T and the second to the line just made,
  // so the order of the batch is the order of the chain.
  const lines = events.map((event) => {
    last = chainLine(last, event, sha256);
    return last;
  });
  try {
    await inFolder(file, () => writing.append(file, lines));
    tails.set(file, last);
  } catch (error) {
    // None of the lines stays. A file that was missing may only have been out of reach.
    if (isEmpty) tails.delete(file);
    else tails.set(file, former);
    throw error;
  }
});

/** The outcome of a call goes along with what is decided of the next one. */
const canWait = ({ k, phase }: AuditEvent): boolean => k === 'call' && phase === 'outcome';

/**
 * What one check of a month found. It holds for as long as the file still has the same signature.
 */
interface MonthCheck {
  signature: string;
  check: AuditCheck;
  chained: boolean;
  /** The first line without a hash. */
  unchained?: number;
}

async function checkMonth(name: string, signature: string, text: string): Promise<MonthCheck> {
  const lines = text.split('\n');
  // Lines that do not parse are left out here but still count, so the numbers match the file,
  // starting at 1. A line is chained when it has its own `prev`, whatever the value.
  const good = lines.flatMap((line, index) => {
    const event = parseLine(line);
    return event ? { line: index + 1, chained: Object.hasOwn(event, 'prev') } : [];
  });
  const unchained = good.find((line) => !line.chained)?.line;
  return {
    signature,
    check: await verifyLines([{ name, lines }]),
    chained: good.some((line) => line.chained),
    ...(unchained !== undefined && { unchained }),
  };
}

/**
 * A file of 120 bytes changed at 1000.5 gives '120:1000.5'. Null stands only for a missing file,
 * and other errors pass through, so an unreachable disk is not taken for an absent month.
 */
const signatureOf = (file: string): Promise<string | null> =>
  stat(file).then(
    ({ size, mtimeMs }) => `${size}:${mtimeMs}`,
    (error) => {
      if (error.code === 'ENOENT') return null;
      throw error;
    },
  );

/** The record of what bots and owners did. `prepare` stands before each line, and its failure is the line's. */
export function createAudit(folder: string, prepare: (at: number) => Promise<void>): AuditSink {
  let months = new Map<string, MonthCheck>();

  async function monthCheck(month: string): Promise<MonthCheck | null> {
    const file = monthFile(folder, month);
    const known = months.get(month);
    if (known && known.signature === (await signatureOf(file))) return known;
    return inOrder([file], async () => {
      // Taken before the text: if the file grows in between, the older signature no longer matches
      // and the next check reads the file again.
      const signature = await signatureOf(file);
      const text = await readText(file);
      return signature === null || text === null ? null : checkMonth(`${month}.jsonl`, signature, text);
    });
  }

  return {
    // Never rejects. False tells the caller that the event was not recorded, be it for `prepare`
    // or for the write.
    async append(event) {
      try {
        await prepare(event.at);
        const args =
          event.k === 'call' && Array.isArray(event.args) ? event.args.slice(0, BOT_MAX.auditArgs) : event.args;
        await append(
          monthFile(folder, monthOf(event.at)),
          { ...event, ...(args !== undefined && { args }) },
          canWait(event),
        );
        return true;
      } catch (error) {
        console.warn('[bot-audit]', String(error).slice(0, 200));
        return false;
      }
    },
    async verify() {
      const seen = new Map<string, MonthCheck>();
      let chained = false;
      let broken: AuditCheck = { ok: true };
      for (const month of await monthsIn(folder)) {
        const found = await monthCheck(month);
        if (!found) continue;
        seen.set(month, found);
        const lines = [found.check.ok ? undefined : found.check.line, chained ? found.unchained : undefined];
        const first = Math.min(...lines.map((line) => line ?? Number.POSITIVE_INFINITY));
        // Raised after the test above, so a month in which hashes first appear is not blamed for
        // its older lines.
        chained ||= found.chained;
        if (Number.isFinite(first)) {
          broken = { ok: false, file: `${month}.jsonl`, line: first };
          break;
        }
      }
      // Replaces the remembered checks with those of this pass, so months after a break are
      // checked afresh next time.
      months = seen;
      return broken;
    },
    async list({ before = Number.POSITIVE_INFINITY, botId, runId, effects = [], verdicts = [], limit = 100 }) {
      // Months are compared as text, and '9999-99' comes after any real one.
      const last = Number.isFinite(before) ? monthOf(before) : '9999-99';
      const found: AuditEvent[] = [];
      for (const month of (await monthsIn(folder)).reverse()) {
        // Older months cannot displace newer rows, so reading stops when there are enough. With 80
        // rows and then 50, the 130 are cut to 100 at the end.
        if (found.length >= limit) break;
        if (month > last) continue;
        // A month that cannot be read adds no rows instead of failing the whole list. Filters on
        // effect or verdict let only calls through.
        const events = (await readRows<AuditEvent>(monthFile(folder, month)).catch(() => [])).filter(
          (event) =>
            event.at < before &&
            (!botId || event.botId === botId) &&
            (!runId || event.runId === runId) &&
            (effects.length === 0 || (event.k === 'call' && effects.includes(event.effect ?? ''))) &&
            (verdicts.length === 0 || (event.k === 'call' && verdicts.includes(event.verdict ?? ''))),
        );
        found.push(...events.sort((a, b) => b.at - a.at));
      }
      return found.slice(0, limit);
    },
  };
}
