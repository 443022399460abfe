import type { DragEvent } from 'react';
import type { Arrangement } from '../../state/index.ts';

export function onFilesOver(event: DragEvent, lanes: Arrangement): void {
  void event;
  void lanes;
}
export async function onFilesDrop(event: DragEvent, lanes: Arrangement): Promise<void> {
  void event;
  void lanes;
}
