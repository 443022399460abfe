/*
 * Connects the Notion import with the running application. Listing and importing each build a
 * fresh set of ports over one library folder, with the connector's tools, downloads and pauses,
 * and hand it to the code that does the work. Both reject before that work starts if the connector
 * is absent or offers no tools.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import type { NotionImportResult, NotionPick, NotionProgress } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { connectorServer, connectors } from '../connectors/index.ts';
import { broadcastChanged, resolvedVaultRoot } from '../library/index.ts';
import { markOwn } from '../watching/index.ts';
import { download } from './download.ts';
import { runNotionImport } from './importer.ts';
import type { NotionIO } from './io.ts';
import { libraryIO } from './library-io.ts';
import { listNotionTop } from './listing.ts';

async function notionIO(root: string): Promise<NotionIO> {
  const key = connectorServer('notion', 'mcp.notion.com');
  if (!key) throw new Error(tx('Notion 还没连接：到 设置 → 工作区与工具 → 连接器 里连接'));
  const { mcpTools, callMcp } = await connectors();
  const tools = await mcpTools({ only: [key], retry: true });
  if (tools.length === 0) throw new Error(tx('Notion 连接器连不上：到 设置 → 工作区与工具 → 连接器 里看看'));
  return {
    ...libraryIO(root, markOwn),
    tools,
    download,
    // An abort ends the pause early but doesn't reject, so whoever waits has to look at the signal
    // afterwards.
    sleep: (ms, signal) => sleep(ms, undefined, { signal }).catch(() => {}),
    async call(tool, args, signal) {
      const { content, isError, structured } = await callMcp('notion-import', key, tool, args, signal);
      // Parts other than text leave an empty line in their place.
      return { text: content.map((part) => (part.type === 'text' ? part.text : '')).join('\n'), isError, structured };
    },
  };
}

export const listPicks = async (): Promise<NotionPick[]> => listNotionTop(await notionIO(resolvedVaultRoot()));

export async function importPicks(
  picks: NotionPick[],
  signal: AbortSignal,
  onProgress: (progress: NotionProgress) => void,
): Promise<NotionImportResult> {
  const root = resolvedVaultRoot();
  const result = await runNotionImport(await notionIO(root), { picks, signal, onProgress });
  // Another library may have been chosen during the import. The changed paths belong to the former
  // one, so they are announced only if it is still open.
  if (resolvedVaultRoot() === root) broadcastChanged(result.changed);
  return result;
}
