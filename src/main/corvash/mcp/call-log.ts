// The last calls. Nothing that a client or a tool wrote gets in, except a name that looks like a tool's.
const MAX_RECORDS = 100;

export type CallFailure = 'unknown_tool' | 'limit' | 'declined' | 'withheld' | 'cancelled' | 'failed';

export interface McpCallRecord {
  tool: string;
  at: number;
  ms: number;
  ok: boolean;
  err?: CallFailure;
  sid: string;
}

export type McpPublicCall = Pick<McpCallRecord, 'tool' | 'at'>;
export type CallLog = ReturnType<typeof createCallLog>;

export function createCallLog(now: () => number) {
  const records: McpCallRecord[] = [];
  return {
    record(name: string, at: number, sid: string, err?: CallFailure): McpCallRecord {
      const tool = /^[a-z][a-z0-9_]{0,63}$/.test(name) ? name : 'unknown';
      const record = { tool, at, ms: Math.max(0, now() - at), ok: !err, ...(err && { err }), sid };
      if (records.push(record) > MAX_RECORDS) records.shift();
      return record;
    },
    all: (): McpCallRecord[] => [...records],
    /** Newest first. */
    recent: (count = 50): McpPublicCall[] =>
      records
        .toReversed()
        .slice(0, count)
        .map(({ tool, at }) => ({ tool, at })),
  };
}
