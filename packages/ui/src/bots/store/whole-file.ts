import type { BotId } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import { askBots } from './requests.ts';

/** At most what one answer of a bot's computer holds. */
const PART = 4_000_000;

interface Part {
  bytes: Uint8Array<ArrayBuffer>;
  mime: string;
  size: number;
}

/** A file of the bot's, read part by part. */
export async function wholeFile(botId: BotId, path: string): Promise<{ bytes: Uint8Array; mime: string }> {
  const parts: Part[] = [];
  let offset = 0;
  do {
    const part = (await askBots('files.read', { botId, path, raw: { offset, length: PART } })) as Part;
    const isSame = part.size === (parts[0]?.size ?? part.size) && (part.bytes.length > 0 || part.size === 0);
    if (!isSame) throw new Error(tx('文件正在改动，过一会儿再试'));
    parts.push(part);
    offset += part.bytes.length;
  } while (offset < parts[0]!.size);
  return { bytes: await new Blob(parts.map(({ bytes }) => bytes)).bytes(), mime: parts[0]!.mime };
}
