// Where a visit stands on a map, in which colour, and how its times read.
import { parseTimeMs, SECOND_MS } from '../../time.ts';
import { firstNumber } from '../../values.ts';

export interface MapPoint {
  lat: number;
  lng: number;
}

const FIELD_AGENT_COLORS = ['#2563EB', '#0D9488', '#C2410C', '#7C3AED', '#DB2777', '#0891B2'] as const;

/**
 * Past the sixth colour the list starts over, so index 6 is drawn like index 0. A negative or
 * fractional index finds no entry and takes the first colour.
 */
export const fieldAgentColor = (index: number): string =>
  FIELD_AGENT_COLORS[index % FIELD_AGENT_COLORS.length] ?? FIELD_AGENT_COLORS[0];

export function mapPoint(latitude: unknown, longitude: unknown): MapPoint | null {
  const [lat, lng] = [firstNumber(latitude), firstNumber(longitude)];
  return lat === null || lng === null ? null : { lat, lng };
}

type Positions = Partial<Record<`${'start' | 'end'}_${'latitude' | 'longitude'}` | 'lat' | 'lng', unknown>>;

/**
 * The first complete pair wins. A pair that lacks one half is passed over whole, so a latitude is
 * never joined to a longitude from another pair.
 */
export const visitMapCoords = (visit: Positions): MapPoint | null =>
  mapPoint(visit.start_latitude, visit.start_longitude) ??
  mapPoint(visit.end_latitude, visit.end_longitude) ??
  mapPoint(visit.lat, visit.lng);

/**
 * Null when either time can't be read or the end lies before the start; equal times give 0.
 */
export function dwellSeconds(startedAt: string | null, endedAt: string | null): number | null {
  const [start, end] = [parseTimeMs(startedAt), parseTimeMs(endedAt)];
  return start === null || end === null || end < start ? null : Math.round((end - start) / SECOND_MS);
}

export function formatDwellSeconds(seconds: number | null): string {
  if (seconds === null || !Number.isFinite(seconds)) return '—';
  // Rounded before the hours are split off, so 3599 seconds become 60 minutes and read “1h”, not
  // “60m”.
  const minutes = Math.max(0, Math.round(seconds / 60));
  if (minutes < 60) return `${minutes}m`;
  return `${Math.floor(minutes / 60)}h${minutes % 60 ? ` ${minutes % 60}m` : ''}`;
}

/**
 * With one side blank the other stands alone, without a dash.
 */
export const formatClockRange = (from: string | null, to: string | null): string =>
  [from?.trim(), to?.trim()].filter(Boolean).join('–') || '—';
