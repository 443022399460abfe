import { create } from 'zustand';

/** Which music dialog shows, and what it opens with. */
export type DialogRecord = { kind: string } & Record<string, unknown>;

export interface ProducePanelState {
  dialog: DialogRecord | null;
}

export const useProducePanel = create<ProducePanelState>()(() => ({ dialog: null }));

export const openMusicDialog = (dialog: DialogRecord): void => useProducePanel.setState({ dialog });
export const closeMusicDialog = (): void => useProducePanel.setState({ dialog: null });
