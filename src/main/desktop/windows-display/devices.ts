// What Windows lists as displays' devices: whether the Virtual Display Driver is installed, and whether it runs.

import { isRecord } from '@lumivane/core/formats';
import { numberOf, parseOutput, textOf } from './output.ts';

/** Names the driver's device. Windows numbers its instances as it likes. */
export const VDD_HWID = 'Root\\MttVDD';
/** Of today's releases and of old ones. */
export const VDD_NAMES = ['Virtual Display Driver', 'IddSampleDriver Device HDR'];

export interface PnpDevice {
  name: string;
  id: string;
  status: string;
  present: boolean | null;
  problem: string;
  code: number;
  hw: string[];
}

export const PNP_PS = `$devices = @(Get-PnpDevice -Class Display -ErrorAction SilentlyContinue | ForEach-Object {
  [ordered]@{
    name = [string]$_.FriendlyName
    id = [string]$_.InstanceId
    status = [string]$_.Status
    present = $_.Present
    problem = [string]$_.Problem
    code = $_.ConfigManagerErrorCode
    hw = @(foreach ($id in $_.HardwareID) { [string]$id })
  }
})
[Console]::Out.Write((ConvertTo-Json -InputObject $devices -Depth 4 -Compress))
`;

export function parsePnp(output: string): PnpDevice[] {
  const parsed = parseOutput(output);
  return [parsed]
    .flat()
    .filter(isRecord)
    .map((device) => ({
      name: textOf(device.name),
      id: textOf(device.id),
      status: textOf(device.status),
      present: typeof device.present === 'boolean' ? device.present : null,
      problem: textOf(device.problem),
      code: numberOf(device.code),
      hw: [device.hw ?? []].flat().map(textOf),
    }));
}

const isHwid = (id: string) => id.trim().toLowerCase() === VDD_HWID.toLowerCase();

export const isVddPnp = ({ name, id, hw }: PnpDevice): boolean =>
  hw.some(isHwid) ||
  VDD_NAMES.some((known) => known.toLowerCase() === name.trim().toLowerCase()) ||
  id.toLowerCase().includes('mttvdd');

const presentOf = (devices: PnpDevice[]) => devices.filter((device) => device.present !== false && isVddPnp(device));

/** Devices of an old installation, beside which the current driver would add a second adapter. */
export const vddOld = (devices: PnpDevice[]): PnpDevice[] =>
  presentOf(devices).filter(({ hw }) => hw.length > 0 && !hw.some(isHwid));

export function vddPnpState(devices: PnpDevice[]): 'running' | 'off' | 'missing' {
  const present = presentOf(devices);
  if (present.length === 0) return 'missing';
  return present.some(({ status }) => status.toLowerCase() === 'ok') ? 'running' : 'off';
}
