/*
 * Shows a tray icon through a child process that holds it, and keeps that process in step with the
 * menu and tooltip. `runTrayProgram` writes the images to files, starts the program and sends it
 * the state as a JSON line; a later change replaces part of the state and sends it whole again.
 * Clicks come back as numbers on the program's output and are looked up in the menu set last. The
 * two scripts are the other side of this exchange, on macOS and on Windows.
 */
import { spawn } from 'node:child_process';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { getFolder } from '../application/index.ts';
import type { MenuItem, Tray } from '../types.ts';
import type { TrayOptions } from './index.ts';
import { numberMenu } from './menu.ts';

/**
 * On macOS and Windows a small program of the system holds the icon. It reads one JSON line for each change and
 * writes the number of each menu entry that is clicked, or 0 for a click on the icon.
 */
export function runTrayProgram(command: string, args: string[], options: TrayOptions): Tray {
  const folder = join(getFolder('userData'), 'tray');
  mkdirSync(folder, { recursive: true });
  // The order of the images counts: the Windows script shows only the first, and the one for macOS
  // gives the others its size, as sharper versions of the same picture.
  const images = options.images.map(({ scale, png }) => {
    const file = join(folder, `${scale}.png`);
    writeFileSync(file, png);
    return file;
  });
  // Started only after the images are written, since the scripts open them by the paths in the
  // first line they get.
  const child = spawn(command, args, { stdio: ['pipe', 'pipe', 'ignore'], windowsHide: true });
  let state = { images, template: options.template ?? false, tooltip: options.tooltip, items: numberMenu([]).items };
  // Replaced by `setMenu`. The listener below reads the variable at each click, so it reaches the
  // current menu's handlers.
  let click = (_id: number) => {};
  // A line carries the whole state, not just the difference: the macOS script applies only the
  // last complete line of what it reads at once, and would lose changes sent in the lines before
  // it.
  const change = (changes: Partial<typeof state>) => {
    state = { ...state, ...changes };
    child.stdin.write(`${JSON.stringify(state)}\n`);
  };
  const setMenu = (menu: MenuItem[]) => {
    const numbered = numberMenu(menu);
    click = numbered.click;
    change({ items: numbered.items });
  };
  // Without a listener, a program that can't be started would raise an uncaught exception here.
  child.on('error', (error) => console.error('The icon can’t be shown:', error.message));
  // Writing to a program that has already ended fails with an error on this stream, which would be
  // uncaught too.
  child.stdin.on('error', () => {});
  // `numberMenu` keeps place 0 free and counts entries from 1, so `0` can't be mistaken for an
  // entry. A number without a handler does nothing.
  createInterface(child.stdout).on('line', (line) => (line === '0' ? options.click?.() : click(Number(line))));
  // Sends the first line; until then the scripts have no picture to show.
  setMenu(options.menu);
  return { setTooltip: (tooltip) => change({ tooltip }), setMenu, destroy: () => void child.kill() };
}

/** Both scripts end with their input, so no icon outlives the application. */
export const macScript = `
ObjC.import('Cocoa');
const app = $.NSApplication.sharedApplication;
app.setActivationPolicy($.NSApplicationActivationPolicyAccessory);
const item = $.NSStatusBar.systemStatusBar.statusItemWithLength($.NSVariableStatusItemLength);
const input = $.NSFileHandle.fileHandleWithStandardInput;
const say = (text) => $.NSFileHandle.fileHandleWithStandardOutput.writeData($(text + '\\n').dataUsingEncoding($.NSUTF8StringEncoding));
let rest = '';
const build = (items) => {
  const menu = $.NSMenu.alloc.init;
  menu.autoenablesItems = false;
  for (const one of items) {
    if (one.kind === 'separator') { menu.addItem($.NSMenuItem.separatorItem); continue; }
    const entry = menu.addItemWithTitleActionKeyEquivalent(one.label || '', 'click:', '');
    entry.target = target; entry.tag = one.id; entry.enabled = !one.disabled; entry.state = one.checked ? 1 : 0;
    if (one.items.length) entry.submenu = build(one.items);
  }
  return menu;
};
const apply = ({ images, template, tooltip, items }) => {
  const picture = $.NSImage.alloc.initWithContentsOfFile(images[0]);
  for (const file of images.slice(1)) {
    const part = $.NSImageRep.imageRepWithContentsOfFile(file);
    part.size = picture.size;
    picture.addRepresentation(part);
  }
  picture.template = template;
  item.button.image = picture; item.button.toolTip = tooltip; item.menu = build(items);
};
ObjC.registerSubclass({ name: 'Clicks', methods: {
  'click:': { types: ['void', ['id']], implementation: (entry) => say(String(entry.tag)) },
  'read:': { types: ['void', ['id']], implementation: () => {
    const data = input.availableData;
    if (data.length == 0) { app.terminate(null); return; }
    const lines = (rest + ObjC.unwrap($.NSString.alloc.initWithDataEncoding(data, $.NSUTF8StringEncoding))).split('\\n');
    rest = lines.pop();
    if (lines.length) apply(JSON.parse(lines.pop()));
    input.waitForDataInBackgroundAndNotify;
  } },
} });
const target = $.Clicks.alloc.init;
$.NSNotificationCenter.defaultCenter.addObserverSelectorNameObject(target, 'read:', $.NSFileHandleDataAvailableNotification, input);
input.waitForDataInBackgroundAndNotify;
app.run;
`;

/**
 * A timer looks for a finished line every 100 milliseconds, because a blocking read would stop the
 * message loop that serves the icon and its menu. A tick takes one line at most, so ten changes
 * sent at once need about a second to show. The click handler writes `$this.Tag` rather than
 * `$one.id`, since `$one` no longer holds that entry when the click comes. A null line means that
 * the input has ended: the icon is hidden, then the loop ends.
 */
export const windowsScript = `
Add-Type -AssemblyName System.Windows.Forms, System.Drawing
$in = New-Object IO.StreamReader([Console]::OpenStandardInput(), [Text.Encoding]::UTF8)
$icon = New-Object Windows.Forms.NotifyIcon
$icon.add_MouseClick({ if ($_.Button -eq 'Left') { [Console]::Out.WriteLine('0') } })
function Add-Items($to, $items) {
  foreach ($one in $items) {
    if ($one.kind -eq 'separator') { [void]$to.Add((New-Object Windows.Forms.ToolStripSeparator)); continue }
    $entry = New-Object Windows.Forms.ToolStripMenuItem($one.label)
    $entry.Tag = $one.id; $entry.Enabled = -not $one.disabled; $entry.Checked = [bool]$one.checked
    $entry.add_Click({ [Console]::Out.WriteLine($this.Tag) })
    if ($one.items) { Add-Items $entry.DropDownItems $one.items }
    [void]$to.Add($entry)
  }
}
$script:line = $in.ReadLineAsync()
$timer = New-Object Windows.Forms.Timer
$timer.Interval = 100
$timer.add_Tick({
  if (-not $script:line.IsCompleted) { return }
  if ($null -eq $script:line.Result) { $icon.Visible = $false; [Windows.Forms.Application]::Exit(); return }
  $state = $script:line.Result | ConvertFrom-Json
  # Nothing frees such a handle, and there are only so many.
  if (-not $icon.Icon) { $icon.Icon = [Drawing.Icon]::FromHandle((New-Object Drawing.Bitmap($state.images[0])).GetHicon()) }
  $icon.Text = $state.tooltip
  $menu = New-Object Windows.Forms.ContextMenuStrip
  Add-Items $menu.Items $state.items
  $icon.ContextMenuStrip = $menu; $icon.Visible = $true
  $script:line = $in.ReadLineAsync()
})
$timer.Start()
[Windows.Forms.Application]::Run()
`;
