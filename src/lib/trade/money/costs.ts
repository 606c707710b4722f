// What goods cost is for those who may set their prices, on every screen and in every list, report and file.
import { pairOf, type Right } from '../people/rights.ts';

export const SEES_COST: Right = 'products:update';

export const SEES_COST_PAIR = pairOf(SEES_COST);

/** By a field's name in an answer of the cloud. */
export const tellsCost = (field: string): boolean => /(^|[_:])(cost|cogs|stock_value)(_|$)/.test(field);
