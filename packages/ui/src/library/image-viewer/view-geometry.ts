export interface Size {
  width: number;
  height: number;
}

/** How a picture is shown: how far its middle is from that of the window, in pixels, and its scale. */
export interface PictureView {
  x: number;
  y: number;
  scale: number;
}

const MARGIN = 24;
const MOST = 12;

/** The scale at which the whole picture is in sight; it is never drawn larger than it is. */
export const fitScale = (picture: Size, window: Size): number =>
  Math.min(1, (window.width - 2 * MARGIN) / picture.width, (window.height - 2 * MARGIN) / picture.height);

const within = (value: number, most: number): number => Math.min(most, Math.max(-most, value));

/** The view with a scale that makes sense, and without empty room beside a picture that is larger than the window. */
export function settled(view: PictureView, picture: Size, window: Size): PictureView {
  const fit = fitScale(picture, window);
  const scale = Math.min(Math.max(MOST, fit), Math.max(Math.min(fit, 1), view.scale));
  const room = (length: number, seen: number) => Math.max(0, (length * scale - seen) / 2 + MARGIN);
  const most = {
    x: picture.width * scale > window.width ? room(picture.width, window.width) : 0,
    y: picture.height * scale > window.height ? room(picture.height, window.height) : 0,
  };
  return { x: within(view.x, most.x), y: within(view.y, most.y), scale };
}

/** Zooms so that what lies at a point, measured from the window's middle, stays there. */
export function zoomedAt(view: PictureView, at: { x: number; y: number }, scale: number): PictureView {
  const factor = scale / view.scale;
  return { x: at.x - (at.x - view.x) * factor, y: at.y - (at.y - view.y) * factor, scale };
}
