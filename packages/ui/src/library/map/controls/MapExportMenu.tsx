import { tx } from '@lumivane/core/i18n';
import { Download } from 'lucide-react';
import { useAppStore } from '../../../frame/app/index.ts';
import { type MenuItem, PopupMenu } from '../../../kit/controls/index.ts';
import { exportMarkdown, exportOutlinePdf } from '../export/export-map.ts';
import { Pill } from './Pill.tsx';

export interface MapExportMenuProps {
  /** Key of the map. */
  mk: string;
  /** Exports the map as it is drawn. */
  image?: () => void;
  /** Whether the cards' notes are exported too. */
  note?: boolean;
}

/** Exports the map as far as it is unfolded. */
export function MapExportMenu({ mk, image, note }: MapExportMenuProps) {
  const printable = useAppStore((app) => app.platform?.exporter !== undefined);
  const items: MenuItem[] = [
    { heading: tx('按当前展开的层级导出') },
    {
      id: 'pdf',
      label: tx('PDF 文档（大纲排版）'),
      disabled: !printable,
      run: () => void exportOutlinePdf(mk, { note }),
    },
    ...(image ? [{ id: 'image', label: tx('PDF 图片（节点原样）'), disabled: !printable, run: image }] : []),
    { id: 'markdown', label: 'Markdown', run: () => void exportMarkdown(mk, { note }) },
  ];
  return (
    <Pill
      className="brief"
      text={tx('导出')}
      title={tx('导出节点（按当前展开的层级）')}
      icon={<Download size={14} aria-hidden />}
    >
      {(place) => <PopupMenu {...place} items={items} />}
    </Pill>
  );
}
