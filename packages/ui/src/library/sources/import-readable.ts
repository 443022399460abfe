import { getLang, tx } from '@lumivane/core/i18n';
import { type SourceEntry, sourceKindOf } from '@lumivane/core/library';
import { cleanErrorText, useAppStore } from '../../frame/app/index.ts';
import { type ImportFile, importFiles } from '../cards/index.ts';
import { canRead } from '../reading/index.ts';

export function isReadable(name: string): boolean {
  const kind = sourceKindOf(name);
  return kind !== undefined && canRead(kind);
}

/** Names the files that no reader here can show; empty if there are none. */
function unreadableAmong(files: readonly ImportFile[]): string {
  const refused = files.filter(({ name }) => !isReadable(name)).map(({ name }) => name);
  const name = new Intl.ListFormat(getLang()).format(refused);
  return name && tx('暂不支持的格式：{name}', { name });
}

/** Tells the user of these files. */
export function refuseUnreadable(files: readonly ImportFile[]): void {
  const refusal = unreadableAmong(files);
  if (refusal) useAppStore.getState().showToast(refusal);
}

/** Imports the files that a reader here can show, and names the others. */
export function importReadable(set: string, files: readonly ImportFile[], folder?: string): Promise<SourceEntry[]> {
  const readable = files.filter(({ name }) => isReadable(name));
  return importFiles(set, readable, folder, unreadableAmong(files));
}

/** Lets the user pick files of the computer, imports them and opens the first. */
export async function pickAndImport(set: string, folder?: string): Promise<void> {
  const { platform, showToast } = useAppStore.getState();
  try {
    const [first] = await importReadable(set, (await platform?.openFiles()) ?? [], folder);
    const { set: open, openSource } = useAppStore.getState();
    if (first && open === set) openSource(first.path);
  } catch (error) {
    showToast(cleanErrorText(error));
  }
}
