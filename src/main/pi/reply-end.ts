import { Transform } from 'node:stream';

const REASON = /"finish_reason"\s*:\s*"/;
const WORDS = /"(?:content|arguments)"\s*:\s*"[^"]/;
const OVER = /^data: ?\[DONE\]/m;
/** As much of what came before as a sign may have begun in. */
const OVERLAP = 40;

const end = { choices: [{ index: 0, delta: {}, finish_reason: 'stop' }] };

/** Which servers say why a reply ended. */
const givesReasons = new Set<string>();

/** Pi takes a reply for broken that ends without a reason, and asks again. Where a server never gives one, it gets one. */
export function withReason(server: string): Transform {
  let before = '';
  let hasReason = false;
  let hasWords = false;
  return new Transform({
    transform(chunk: Buffer, _encoding, done) {
      const text = before + chunk.toString('latin1');
      hasReason ||= REASON.test(text);
      hasWords ||= WORDS.test(text);
      if (hasReason) givesReasons.add(server);
      const at = text.search(OVER) - before.length;
      before = text.slice(-OVERLAP);
      if (at < 0 || !hasWords || givesReasons.has(server)) return done(null, chunk);
      done(
        null,
        Buffer.concat([chunk.subarray(0, at), Buffer.from(`data: ${JSON.stringify(end)}\n\n`), chunk.subarray(at)]),
      );
    },
  });
}
