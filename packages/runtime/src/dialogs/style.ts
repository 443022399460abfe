/** Plain and quiet, in the system's own colours, light or dark. */
export const dialogStyle = `
:root { color-scheme: light dark; font: 14px/1.5 system-ui, sans-serif; }
* { box-sizing: border-box; }
body { margin: 0; height: 100vh; display: flex; flex-direction: column; background: Canvas; color: CanvasText; }
header, footer { display: flex; gap: 8px; align-items: center; padding: 12px 16px; }
footer { justify-content: flex-end; border-top: 1px solid color-mix(in srgb, CanvasText 12%, Canvas); }
button, input, select { font: inherit; color: inherit; padding: 5px 12px; border-radius: 7px; background: Canvas;
  border: 1px solid color-mix(in srgb, CanvasText 24%, Canvas); }
button:hover:enabled { background: color-mix(in srgb, CanvasText 7%, Canvas); }
button:disabled { opacity: 0.45; }
button.main, button.main:hover:enabled { background: #3568d4; border-color: #3568d4; color: #fff; }
:focus-visible { outline: 2px solid #3568d4; outline-offset: 1px; }
ul:focus-visible { outline: none; }
.grow { flex: 1; min-width: 0; }
.path { overflow: hidden; text-overflow: ellipsis; white-space: nowrap; direction: rtl; text-align: left; }
ul { flex: 1; margin: 0; padding: 4px 8px; overflow: auto; list-style: none;
  border-top: 1px solid color-mix(in srgb, CanvasText 12%, Canvas); }
li { display: flex; gap: 10px; padding: 5px 10px; border-radius: 7px; cursor: default; user-select: none; }
li:hover { background: color-mix(in srgb, CanvasText 6%, Canvas); }
li[aria-selected=true] { background: #3568d4; color: #fff; }
li svg { flex: none; margin-top: 3px; opacity: 0.7; }
li span { overflow-wrap: anywhere; }
.note { padding: 24px; text-align: center; opacity: 0.6; }
main { flex: 1; padding: 20px 20px 8px; overflow: auto; }
main h1 { margin: 0 0 6px; font-size: 15px; font-weight: 600; white-space: pre-wrap; }
main p { margin: 0; opacity: 0.8; white-space: pre-wrap; }
`;
