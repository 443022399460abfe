import { useEffect } from 'react';
import { InkTools, setInkActive, useInkStore, useInkSurface } from '../../ink/index.ts';
import { useReader, useReaderState } from '../state/reader.ts';

/** The tools for writing on the pages. They and the reader's other tools put each other away. */
export function PdfInkTools() {
  const { store, view, pane } = useReader();
  const writing = useInkStore((ink) => ink.active);
  const hasOtherTool = useReaderState((state) => state.areaMode || state.tool !== null);
  useInkSurface(view, 'pdf');
  useEffect(() => {
    if (writing) store.setState({ areaMode: false, tool: null, selectionPopup: null });
  }, [store, writing]);
  useEffect(() => {
    if (hasOtherTool) setInkActive(false);
  }, [hasOtherTool]);
  useEffect(() => (pane ? undefined : () => setInkActive(false)), [pane]);
  return <InkTools />;
}
