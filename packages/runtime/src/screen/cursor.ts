import { powershell, run } from '../shell/index.ts';
import type { Point } from '../types.ts';
import { onX11, pointerPlace } from '../x11/index.ts';

const MAC = `ObjC.import('AppKit');
const { x, y } = $.NSEvent.mouseLocation;
x + ',' + ($.NSScreen.screens.objectAtIndex(0).frame.size.height - y)`;

/** Other calls give a program that knows nothing of scaled displays a made-up place. */
const WINDOWS = `Add-Type -Namespace Lumivane -Name Cursor -MemberDefinition '
public struct Place { public int X; public int Y; }
[DllImport("user32.dll")] public static extern bool GetPhysicalCursorPos(out Place place);'
$place = New-Object 'Lumivane.Cursor+Place'
if (-not [Lumivane.Cursor]::GetPhysicalCursorPos([ref]$place)) { throw 'no cursor' }
"$($place.X),$($place.Y)"`;

async function read(): Promise<Point | null> {
  if (process.platform === 'darwin') return parse(await run('osascript', ['-l', 'JavaScript', '-e', MAC], 3000));
  if (process.platform === 'win32') return parse(await powershell(WINDOWS, 3000));
  return onX11() ? pointerPlace() : null;
}

function parse(text: string): Point | null {
  const [x, y] = text.trim().split(',').map(Number);
  return Number.isFinite(x) && Number.isFinite(y) ? { x: x!, y: y! } : null;
}

/** Where the mouse stands, as the system counts. Null where nobody can tell, as on Wayland. */
export const cursorPoint = (): Promise<Point | null> => read().catch(() => null);
