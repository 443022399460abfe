import { tx } from '@lumivane/core/i18n';
import { useRef } from 'react';
import { useLayer } from '../../../kit/controls/index.ts';
import { toolTexts } from '../inserts/tools.tsx';
import { useReader, useReaderState } from '../state/reader.ts';

/** The area while it is drawn, over the pages. */
export function AreaOutline() {
  const area = useReaderState((state) => state.area);
  if (!area) return null;
  const { x0, y0, x1, y1 } = area;
  const place = { left: Math.min(x0, x1), top: Math.min(y0, y1), width: Math.abs(x1 - x0), height: Math.abs(y1 - y0) };
  return <div className="pdf-area" style={place} />;
}

/** Says what to do in area mode or with a tool, and lets Escape end it. */
export function AreaHint() {
  const { store } = useReader();
  const areaMode = useReaderState((state) => state.areaMode);
  const tool = useReaderState((state) => state.tool);
  const hint = useRef<HTMLDivElement>(null);
  useLayer(hint, areaMode || tool !== null, () => store.setState({ areaMode: false, tool: null }), false);
  if (!areaMode && !tool) return null;
  const touch = matchMedia('(pointer: coarse)').matches;
  const areaText = touch ? tx('拖出要摘录的区域 · 再点框选按钮取消') : tx('拖出要摘录的区域 · Esc 取消');
  return (
    <div ref={hint} className="pdf-hint" role="status">
      {tool ? toolTexts(tool).title : areaText}
    </div>
  );
}
