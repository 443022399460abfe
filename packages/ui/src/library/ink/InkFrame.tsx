import './ink.css';
import './readers.css';
import { tx } from '@lumivane/core/i18n';
import type { SourceEntry } from '@lumivane/core/library';
import { FileDown, Scan } from 'lucide-react';
import { type ReactNode, type RefObject, useEffect } from 'react';
import { useMayDo } from '../../frame/app/index.ts';
import { sourceActions } from '../reading/index.ts';
import { ReadingBar, type ToolbarTool } from '../reading-tools/index.ts';
import { InkProblem } from './document/InkProblem.tsx';
import { AreaHint } from './excerpt/AreaExcerpt.tsx';
import { InkTools } from './tools/InkTools.tsx';
import { chooseTool, setInkActive, useInkStore } from './tools/store.ts';

interface InkFrameProps {
  source: SourceEntry;
  view: RefObject<HTMLElement | null>;
  pane?: string;
  /** What stands at the start of the bar. */
  heading: ReactNode;
  tools: ToolbarTool[];
  areaMode: boolean;
  onAreaMode: (on: boolean) => void;
  problem: string | null;
  children: ReactNode;
}

/** What notebook and canvas have in common: the bar above them and the tools at their foot. */
export function InkFrame({
  source,
  view,
  pane,
  heading,
  tools,
  areaMode,
  onAreaMode,
  problem,
  children,
}: InkFrameProps) {
  // Paper opens with the pen in hand, unless something that is only read may stand beside it.
  useEffect(() => {
    if (pane) return;
    const { tool } = useInkStore.getState();
    chooseTool(tool === 'marker' ? tool : 'pen');
    return () => setInkActive(false);
  }, [pane]);
  const mayWrite = useMayDo('operate');
  const exporting = sourceActions(source)
    .filter(({ id }) => id === 'export-ink')
    .map(({ id, label, run }) => ({
      id,
      icon: <FileDown size={17} aria-hidden />,
      label: label(),
      onClick: () => void run(source),
    }));
  const area = {
    id: 'area',
    icon: <Scan size={17} aria-hidden />,
    label: tx('框选'),
    on: areaMode,
    onClick: () => onAreaMode(!areaMode),
  };
  return (
    <div className="ink-reader">
      <ReadingBar view={view} tools={[...exporting, ...tools, ...(mayWrite ? [area] : [])]}>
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
