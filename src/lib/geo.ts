/**
 * Measures the distance in meters between two points given in degrees, treating the earth as a
 * sphere.
 */
const EARTH_DIAMETER_METERS = 12_742_000;

type Point = Record<'latitude' | 'longitude', number>;

const radians = (degrees: number): number => (degrees * Math.PI) / 180;

/** The great-circle distance. */
export function haversineMeters(a: Point, b: Point): number {
  const north = Math.sin(radians(b.latitude - a.latitude) / 2) ** 2;
  const east = Math.sin(radians(b.longitude - a.longitude) / 2) ** 2;
  const half = north + Math.cos(radians(a.latitude)) * Math.cos(radians(b.latitude)) * east;
  // Rounding can lift the root just above 1, where asin would give NaN.
  return EARTH_DIAMETER_METERS * Math.asin(Math.min(1, Math.sqrt(half)));
}
