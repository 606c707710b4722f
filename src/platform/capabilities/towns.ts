// Where a town lies, for a shop that can't tell its position and that no map knows. Works without a network.
import type { Coordinates } from './location.ts';

export interface Town extends Coordinates {
  name: string;
}

function townAt(entry: string): Town {
  const [longitude = '', latitude = '', ...name] = entry.split(' ').reverse();
  return { name: name.reverse().join(' '), latitude: Number(latitude), longitude: Number(longitude) };
}

/** The largest first. */
export async function townsOf(countryCode: string | undefined): Promise<Town[]> {
  const { TOWN_LIST } = await import('#lib/town-list.ts');
  const line = TOWN_LIST.split('\n').find((text) => text.startsWith(`${countryCode} `));
  return line ? line.slice(3).split('|').map(townAt) : [];
}

/** Between blanks, so that Ho is not found in Hohoe. */
const words = (text: string): string =>
  ` ${text
    .normalize('NFD')
    .replace(/\p{M}/gu, '')
    .toLowerCase()
    .replace(/[^\p{L}]+/gu, ' ')
    .trim()} `;

/** The town that the text names: of "Old Market, Kasoa" it is Kasoa. */
export const findTown = (towns: readonly Town[], text: string): Town | undefined =>
  towns.find(({ name }) => words(text).includes(words(name)));
