/** The layer above the page in which a tablet's app draws with its hardware pencil. */
export interface PencilSurface {
  setTool(tool: { tool: string; color: string; width: number; finger: boolean; eraser: string }): Promise<unknown>;
  /** Where a surface is, what covers it, and what is written on it. */
  setSurface(surface: { id: string; [member: string]: unknown }): Promise<unknown>;
  removeSurface(id: string): Promise<unknown>;
  /** Adds the page's text boxes to what the lasso holds. */
  selectionExtra?(extra: { surface: string; rect: number[] | null }): Promise<unknown>;
  on<Payload>(event: string, handler: (payload: Payload) => void): unknown;
}
