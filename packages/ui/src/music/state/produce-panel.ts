import { create } from 'zustand';

/** Which music dialog shows, and what it opens with. */
export type DialogRecord = { kind: string } & Record<string, unknown>;

export interface StageRemark {
  code: string;
  message: string;
  fixHint?: string;
}

/** How far an agent's work on the song is, as the engine reports it. */
export interface StageState {
  started: boolean;
  stage: string;
  singability?: { tracks: { trackId: string; warnings: StageRemark[] }[]; blocking?: unknown[] };
}

export interface ProducePanelState {
  dialog: DialogRecord | null;
  orch: StageState | null;
  /** Asks the engine for the stage anew; none while nobody may. */
  refreshStage: (() => unknown) | null;
}

export const useProducePanel = create<ProducePanelState>()(() => ({ dialog: null, orch: null, refreshStage: null }));

export const openMusicDialog = (dialog: DialogRecord): void => useProducePanel.setState({ dialog });
export const closeMusicDialog = (): void => useProducePanel.setState({ dialog: null });
