import { tx } from '@lumivane/core/i18n';
import { type SourceEntry, sourceKindOf } from '@lumivane/core/library';
import { cleanErrorText, useAppStore } from '../../frame/app/index.ts';
import { firstNames, type ImportFile, importFiles } from '../cards/index.ts';
import { canRead } from '../reading/index.ts';

export function isReadable(name: string): boolean {
  const kind = sourceKindOf(name);
  return kind !== undefined && canRead(kind);
}

/** What people can do with files that are no documents here, by their names. */
const ways: [names: RegExp, way: () => string][] = [
  [
    /\.(?:png|jpe?g|gif|webp|avif|bmp|svg|ico|heic|heif|tiff?)$/i,
    () => tx('图片不能当文档导入。打开它，复制，再粘贴到脑图上，就成了一张卡片。'),
  ],
  [/\.(?:zip|rar|7z|tar|t?gz|bz2|xz)$/i, () => tx('压缩包要先解压，再导入里面的文件。')],
  [/(?:)/, () => tx('在打开它的程序里存成 PDF、Word 或纯文本，就能导入。')],
];

/** Names the files that no reader here can show, and what can be done with them; empty if there are none. */
function unreadableAmong(files: readonly ImportFile[]): string {
  const refused = files.filter(({ name }) => !isReadable(name)).map(({ name }) => name);
  const alike = Map.groupBy(refused, (name) => ways.find(([names]) => names.test(name))![1]);
  const lines = [...alike].map(([way, names]) => {
    return `${tx('暂不支持的格式：{name}', { name: firstNames(names) })}\n${way()}`;
  });
  return lines.join('\n');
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
