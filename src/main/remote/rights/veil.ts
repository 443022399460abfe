import type { McpRow, ServerRecord } from '@lumivane/core/channels';
import { type DevicePerm, permAllows } from '@lumivane/core/device-rights';
import { tx } from '@lumivane/core/i18n';

const blank = (record: Record<string, string> = {}): Record<string, string> =>
  Object.fromEntries(Object.keys(record).map((name) => [name, '']));

/** The address without what may be a key: its login and its query. */
function plainAddress(address: string): string {
  const url = URL.parse(address);
  return url ? `${url.origin}${url.pathname}` : '';
}

/** Takes the user's keys out of an answer, for devices that may not approve. */
export function veil(channel: string, result: unknown, perm: DevicePerm): unknown {
  if (permAllows(perm, 'approve') || !result) return result;
  if (channel === 'mcp:get') {
    const { env, headers, args, url, ...server } = result as ServerRecord;
    return {
      ...server,
      ...(env && { env: blank(env) }),
      ...(headers && { headers: blank(headers) }),
      ...(args && { args: [] }),
      ...(url && { url: plainAddress(url) }),
    };
  }
  if (channel !== 'mcp:list') return result;
  return (result as McpRow[]).map((row) => ({
    ...row,
    // It may repeat the address, or what the program says of its arguments.
    ...(row.error && { error: tx('连接失败，原因请在电脑上看') }),
    command: /^https?:/.test(row.command) ? plainAddress(row.command) : (row.command.split(/\s/, 1)[0] ?? ''),
  }));
}
