import './boards.css';
import type { BoardItem } from '@lumivane/core/ink';
import { CanvasReader } from '../ink/index.ts';
import type { ReaderProps } from '../reading/index.ts';
import { StillItem } from './ItemView.tsx';
import { stacked } from './items.ts';

const Items = ({ set, items }: { set: string; items: BoardItem[] }) => (
  <div className="board-world board-items" inert>
    {stacked(items).map((it) => (
      <StillItem key={it.id} it={it} set={set} />
    ))}
  </div>
);

/** A canvas among the sources. What lies on a whiteboard shows under the handwriting, and is edited in its chat. */
export default function CanvasSource(props: ReaderProps) {
  return <CanvasReader {...props} Items={Items} />;
}
