import { ContentsRow } from '../../reading-tools/index.ts';
import type { ContentsItem } from './outline.ts';

export interface OutlineRowProps {
  item: ContentsItem;
  /** 0 for the top level. */
  depth: number;
  /** The entry of the place that is being read. */
  active?: ContentsItem;
  onGoto: (page: number, y?: number) => void;
}

/** An entry of the contents with those below it. */
export const OutlineRow = ({ onGoto, ...row }: OutlineRowProps) => (
  <ContentsRow {...row} place={({ page }) => page} onGoto={({ page, y }) => onGoto(page, y)} />
);
