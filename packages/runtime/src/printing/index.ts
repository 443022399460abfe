/** Inches. Without a size the document is paginated on A4. */
export interface PrintOptions {
  width?: number;
  height?: number;
  margin?: number;
  /** Zoom of the document's body. */
  zoom?: number;
}

export const printHtml = (_file: string, _options?: PrintOptions): Promise<Uint8Array> => {
  throw new Error('Not built yet.');
};
