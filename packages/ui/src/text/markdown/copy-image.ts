/** Puts a shown image on the clipboard as PNG; tells whether that worked. */
export async function copyImage(image: HTMLImageElement): Promise<boolean> {
  try {
    // The blob goes in as a promise, so the write is requested at once while the drawing is still
    // under way. If drawing fails, the write fails too and the result is false.
    await navigator.clipboard.write([new ClipboardItem({ 'image/png': drawPng(image) })]);
    return true;
  } catch {
    return false;
  }
}

async function drawPng(image: HTMLImageElement): Promise<Blob> {
  await image.decode();
  const scale = image.src.startsWith('data:image/svg') ? 2 : 1;
  const canvas = document.createElement('canvas');
  // An image without an intrinsic size reports 0 here, so its layout size stands in.
  canvas.width = (image.naturalWidth || image.width) * scale;
  canvas.height = (image.naturalHeight || image.height) * scale;
  canvas.getContext('2d')?.drawImage(image, 0, 0, canvas.width, canvas.height);
  return new Promise((resolve, reject) => {
    canvas.toBlob((blob) => (blob ? resolve(blob) : reject(new Error('The image could not be encoded'))), 'image/png');
  });
}
