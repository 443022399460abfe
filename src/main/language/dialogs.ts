import { tx } from '@lumivane/core/i18n';
import { setDialogTexts } from '@lumivane/runtime';

/** Gives the runtime's own dialogs their words in the current language. */
export function translateDialogs(): void {
  setDialogTexts({
    open: tx('打开'),
    save: tx('保存'),
    cancel: tx('取消'),
    name: tx('名称'),
    newFolder: tx('新建文件夹'),
    allFiles: tx('全部文件'),
    emptyFolder: tx('这里没有可选的'),
    replace: tx('替换已有的文件'),
  });
}
