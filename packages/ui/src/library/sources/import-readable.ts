import { getLang, tx } from '@lumivane/core/i18n';
import { type SourceEntry, sourceKindOf } from '@lumivane/core/library';
import { cleanErrorText, useAppStore } from '../../frame/app/index.ts';
import { type ImportFile, importFiles } from '../cards/index.ts';
import { canRead } from '../reading/index.ts';

export function isReadable(name: string): boolean {
  const kind = sourceKindOf(name);
  return kind !== undefined && canRead(kind);
}

/** Names the files that no reader here can show. */
export function refuseUnreadable(files: readonly ImportFile[]): void {
  const refused = files.filter(({ name }) => !isReadable(name)).map(({ name }) => name);
  if (refused.length === 0) return;
  const name = new Intl.ListFormat(getLang()).format(refused);
  useAppStore.getState().showToast(tx('暂不支持的格式：{name}', { name }));
}

/** Imports the files that a reader here can show, and names the others. */
export async function importReadable(
  set: string,
  files: readonly ImportFile[],
  folder?: string,
): Promise<SourceEntry[]> {
  const taken = await importFiles(
    set,
    files.filter(({ name }) => isReadable(name)),
    folder,
  );
  refuseUnreadable(files);
  return taken;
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
