// On macOS `dsh` may lie inside its vendor's desktop application, which then updates it.
import { readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { posix } from 'node:path';
import type { LatestInfo } from '@lumivane/core/channels';
import { runProgram } from '../queries/index.ts';

/** The vendor's download host. */
const FEED_HOST = 'download.deepseek.com';
/**
 * Splits `1.2.3-beta.4` into `1.2.3` and `beta.4`. Anything else, such as a version with a `+`
 * suffix, does not match.
 */
const VERSION = /^(\d+\.\d+\.\d+)(?:-([a-z\d.-]+))?$/i;

/**
 * Compares the path as it is given, without resolving links. An undefined path matches no bundle.
 */
export const dshBundle = (path: string | undefined, home = homedir()): string | undefined =>
  ['/', home]
    .map((base) => posix.join(base, 'Applications', 'DeepSeek Harness.app'))
    .find((bundle) => path === `${bundle}/Contents/Resources/runtime/cli/bin/dsh`);

/** The manifest's address, only ever on the vendor's own host. */
export function dshFeed(config: string, host = FEED_HOST): string | undefined {
  // Each `url` line must match as a whole; its host is then compared for equality, so a longer
  // name that merely contains the right one is passed over.
  const feeds = config.matchAll(/^url:[ \t]*(https:\/\/([^\s/]+)\/dsh-desk\/feeds\/mac-(?:arm64|x64)\/)[ \t]*$/gm);
  const folder = [...feeds].find((feed) => feed[2] === host)?.[1];
  const channel = /^channel:[ \t]*([A-Za-z\d-]+)[ \t]*$/m.exec(config)?.[1] ?? 'latest';
  return folder && `${folder}${channel}-mac.yml`;
}

/**
 * Numeric collation puts `1.10.0` above `1.9.0`, which a plain text comparison would not.
 */
const compare = (a = '', b = '') => a.localeCompare(b, 'en', { numeric: true });

export function dshStatus(current: string, manifest: string): LatestInfo {
  const [latest, number, tag] = VERSION.exec(/^version:[ \t]*(\S+)[ \t]*$/m.exec(manifest)?.[1] ?? '') ?? [];
  const [own, ownNumber, ownTag] = VERSION.exec(current) ?? [];
  // If either version cannot be read, no claim is made about being up to date.
  if (!latest || !own) return { current };
  // A release is above its own pre-releases.
  const order = compare(number, ownNumber) || (tag && ownTag ? compare(tag, ownTag) : Number(!tag) - Number(!ownTag));
  // For `1.2.3` against an installed `1.2.3-rc.1` the order is 1, so an update is due. An
  // installed version above the manifest's counts as up to date.
  return { current, latest, upToDate: order <= 0 };
}

export async function dshLatest(
  bundle: string,
  get: (address: string) => Promise<Pick<Response, 'status' | 'text'>>,
  { host = FEED_HOST, run = runProgram } = {},
): Promise<LatestInfo> {
  const address = dshFeed(await readFile(`${bundle}/Contents/Resources/app-update.yml`, 'utf8'), host);
  if (!address) return {};
  const query = ['-extract', 'CFBundleShortVersionString', 'raw', '-o', '-', `${bundle}/Contents/Info.plist`];
  const { ok, stdout, stderr } = await run('/usr/bin/plutil', query, { env: {}, timeout: 8000 });
  if (!ok) throw new Error(stderr);
  const response = await get(address);
  // `plutil` ends its output with a line break, which would keep `VERSION` from matching.
  return response.status >= 200 && response.status < 300 ? dshStatus(stdout.trim(), await response.text()) : {};
}
