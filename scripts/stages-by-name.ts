import { STAGE_ORDER } from '../src/lib/trade/orders/fulfillment-stage.ts';

/** Every order begins and ends at the same stage. Between them others can come. */
const ON_THE_WAY = STAGE_ORDER.slice(1, -1).join('|');

const ASKED = new RegExp(
  String.raw`(?:\b\w*(?:[sS]tage|fulfillment_?[sS]tatus)|\b\w*[sS]tage\w*\([^()]*\)) [!=]== '(${ON_THE_WAY})'`,
  'g',
);

/** Where a stage is known by its name alone, so that an order at one which comes after it next year is stuck. */
export const findStagesByName = (sources: Record<string, string>): string[] =>
  Object.entries(sources).flatMap(([file, source]) =>
    /\.test\.tsx?$/.test(file)
      ? []
      : [...source.matchAll(ASKED)].map(
          ({ 1: stage, index }) => `${file}:${source.slice(0, index).split('\n').length} Knows "${stage}" by its name.`,
        ),
  );
