import './ink.css';
import './readers.css';
import { tx } from '@lumivane/core/i18n';
import { FileDown, Scan } from 'lucide-react';
import { type ReactNode, type RefObject, useEffect } from 'react';
import { useAppStore } from '../../frame/app/index.ts';
import { ReadingBar, type ToolbarTool } from '../reading-tools/index.ts';
import { InkProblem } from './document/InkProblem.tsx';
import { AreaHint } from './excerpt/AreaExcerpt.tsx';
import { InkTools } from './tools/InkTools.tsx';
import { chooseTool, setInkActive, useInkStore } from './tools/store.ts';

interface InkFrameProps {
  view: RefObject<HTMLElement | null>;
  pane?: string;
  /** What stands at the start of the bar. */
  heading: ReactNode;
  tools: ToolbarTool[];
  areaMode: boolean;
  onAreaMode: (on: boolean) => void;
  onExport: () => void;
  problem: string | null;
  children: ReactNode;
}

/** What notebook and canvas have in common: the bar above them and the tools at their foot. */
export function InkFrame({
  view,
  pane,
  heading,
  tools,
  areaMode,
  onAreaMode,
  onExport,
  problem,
  children,
}: InkFrameProps) {
  const canExport = useAppStore((app) => Boolean(app.platform?.exporter));
  // Paper opens with the pen in hand, unless something that is only read may stand beside it.
  useEffect(() => {
    if (pane) return;
    const { tool } = useInkStore.getState();
    chooseTool(tool === 'marker' ? tool : 'pen');
    return () => setInkActive(false);
  }, [pane]);
  const exporting = {
    id: 'export',
    icon: <FileDown size={17} aria-hidden />,
    label: tx('导出 PDF…'),
    onClick: onExport,
  };
  const area = {
    id: 'area',
    icon: <Scan size={17} aria-hidden />,
    label: tx('框选'),
    on: areaMode,
    onClick: () => onAreaMode(!areaMode),
  };
  return (
    <div className="ink-reader">
      <ReadingBar view={view} tools={[...(canExport ? [exporting] : []), ...tools, area]}>
        {heading}
      </ReadingBar>
      <div className="ink-body">
        {children}
        {areaMode ? <AreaHint /> : <InkTools always />}
        <InkProblem problem={problem} />
      </div>
    </div>
  );
}
