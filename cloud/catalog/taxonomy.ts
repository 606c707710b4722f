// The platform's categories: channel, subcategory, leaf. They are the same for every business.

import { seededUuid } from '#lib/seeded-ids.ts';
import { described, withAccount } from '../core/call.ts';
import { slugOf } from '../core/input.ts';
import { taxonomyCalls } from './calls.ts';

/**
 * The leaves of a subcategory are one text, split at a comma and a space, so no leaf's name may
 * contain these. Ids are made from names: whoever renames an entry gives it another id.
 */
const TREE: Record<string, Record<string, string>> = {
  Groceries: {
    'Grains and flour': 'Rice, Gari, Maize, Beans, Groundnuts, Flour, Baking needs, Oats',
    'Oils and sauces': 'Vegetable oil, Palm oil, Margarine, Tomato paste, Shito, Seasoning, Salt, Sugar',
    'Tins and pasta': 'Sardines, Mackerel, Corned beef, Baked beans, Tuna, Noodles, Spaghetti, Macaroni',
    'Breakfast and snacks': 'Evaporated milk, Milk powder, Cocoa drink, Coffee, Tea, Biscuits, Chips, Sweets',
    Drinks: 'Water, Soft drinks, Malt drinks, Juice, Energy drinks, Local drinks, Beer, Spirits',
  },
  Household: {
    Soap: 'Bathing soap, Laundry soap, Washing powder, Liquid soap, Dish soap, Hand wash, Fabric softener, Black soap',
    Cleaning: 'Bleach, Disinfectant, Sponges, Brooms, Mops, Buckets, Bin bags, Air freshener',
    'Personal care': 'Toothpaste, Toothbrushes, Sanitary pads, Toilet roll, Body cream, Deodorant, Razors, Hair care',
    'Baby and school': 'Diapers, Wipes, Baby powder, Feeding bottles, Exercise books, Pens, Pencils, School bags',
    'Kitchen and home': 'Matches, Candles, Mosquito coils, Insect spray, Pots, Plates, Cups, Food storage',
  },
  Hardware: {
    Building: 'Cement, Iron rods, Roofing sheets, Blocks, Tiles, Timber, Plywood, Binding wire',
    Tools: 'Hammers, Saws, Screwdrivers, Spanners, Pliers, Tape measures, Shovels, Cutlasses',
    Electrical: 'Bulbs, Cables, Sockets, Switches, Extension boards, Batteries, Torches, Fans',
    Plumbing: 'Pipes, Pipe fittings, Taps, Water tanks, Hoses, Sinks, Toilets, Pumps',
    'Paint and fixings': 'Paint, Brushes, Thinner, Glue, Nails, Screws, Padlocks, Hinges',
  },
};

/**
 * The id rests on the slug of the name alone, so every business gets the same one, and SCHEMAS can
 * find an entry by its name. The level is no part of it: one name at two places in the tree would
 * give both the same id.
 */
export const taxonomyId = (name: string): string => seededUuid(`demo:taxonomy:${slugOf(name)}`);

const node = (name: string) => ({ id: taxonomyId(name), name });

const CHANNELS = Object.keys(TREE).map(node);

const SUBCATEGORIES = Object.entries(TREE).flatMap(([channel, subcategories]) =>
  Object.entries(subcategories).map(([name, leaves]) => ({ ...node(name), channel, leaves: leaves.split(', ') })),
);

/**
 * Subcategories keep their channel by name, so its id is worked out again to compare. An unknown
 * or absent id gives an empty list and no error.
 */
const subcategoriesOf = (channelId: string | undefined) =>
  SUBCATEGORIES.filter(({ channel }) => taxonomyId(channel) === channelId);

/**
 * Rice gets the path "Groceries / Grains and flour / Rice", and the id of "Grains and flour" as
 * its parent.
 */
const leavesOf = (subcategories: typeof SUBCATEGORIES) =>
  subcategories.flatMap(({ id, name, channel, leaves }) =>
    leaves.map((leaf) => ({
      ...node(leaf),
      breadcrumb_path: `${channel} / ${name} / ${leaf}`,
      slug: slugOf(leaf),
      parent_id: id,
    })),
  );

export const LEAVES = leavesOf(SUBCATEGORIES);

/**
 * What comes in `more` is spread last, so it replaces the nulls above it. "Net weight" gets the
 * key net_weight. The word "field" before the label keeps its id apart from that of a category
 * with the same name.
 */
const field = (label: string, field_type: string, more: { unit?: string; enum_options?: string[] } = {}) => ({
  id: taxonomyId(`field ${label}`),
  key: slugOf(label).replaceAll('-', '_'),
  label,
  field_type,
  enum_options: null,
  is_required: false,
  unit: null,
  placeholder: null,
  help_text: null,
  ...more,
});

/**
 * A key may be a leaf, as Rice is, or a whole subcategory, as Drinks and Soap are.
 */
const SCHEMAS = new Map([
  [
    taxonomyId('Rice'),
    [
      field('Grain', 'select', { enum_options: ['Long', 'Medium', 'Short', 'Broken'] }),
      field('Net weight', 'decimal', { unit: 'kg' }),
      field('Perfumed', 'boolean'),
    ],
  ],
  [
    taxonomyId('Drinks'),
    [
      field('Volume', 'integer', { unit: 'ml' }),
      field('Container', 'select', { enum_options: ['Bottle', 'Can', 'Sachet', 'Carton'] }),
    ],
  ],
  [
    taxonomyId('Soap'),
    [field('Scent', 'text'), field('Suits', 'multiselect', { enum_options: ['Body', 'Clothes', 'Dishes'] })],
  ],
]);

export const taxonomyRoutes = described(taxonomyCalls, {
  'GET /platform-catalog/channels': withAccount(() => ({ channels: CHANNELS })),

  'GET /platform-catalog/categories': withAccount(() => ({ categories: CHANNELS })),

  'GET /platform-catalog/categories/:id/subcategories': withAccount(({ params }) => ({
    subcategories: subcategoriesOf(params.id).map(({ name }) => node(name)),
  })),

  'GET /platform-catalog/channels/:id/leaves': withAccount(({ params }) => ({
    leaves: leavesOf(subcategoriesOf(params.id)),
  })),

  'GET /platform-catalog/leaves': withAccount(() => ({ leaves: LEAVES })),

  'GET /platform-catalog/subcategories/:id/schema': withAccount(({ params: { id = '' } }) => {
    // A leaf without fields of its own takes those of its subcategory: Beer gets Volume and
    // Container from Drinks. Gari has neither, and gets version 0 with an empty list, as an
    // unknown id does.
    const parentId = LEAVES.find((leaf) => leaf.id === id)?.parent_id;
    const fields = SCHEMAS.get(id) ?? SCHEMAS.get(parentId ?? '');
    return { schema_version: fields ? 1 : 0, fields: fields ?? [] };
  }),
});
