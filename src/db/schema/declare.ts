// The words in which tables are declared. There are no foreign keys: downloads and merges write children first.

export type ColumnKind = 'text' | 'method' | 'time' | 'json' | 'flag' | 'integer' | 'cents' | 'real';

/** The default of a time column: the moment of the insert. */
export const NOW = Symbol('now');

export interface ColumnSpec {
  kind: ColumnKind;
  nullable?: boolean;
  primaryKey?: boolean;
  default?: string | number | typeof NOW;
  /** Never sent to the cloud and never overwritten by it. */
  deviceOnly?: boolean;
  entered?: boolean;
  /** Those that this build knows. */
  words?: readonly string[];
}

export class Column<Value = unknown, Optional extends boolean = boolean, Entered extends boolean = boolean> {
  declare readonly types: { value: Value; optional: Optional; entered: Entered };
  readonly spec: ColumnSpec;

  constructor(spec: ColumnSpec) {
    this.spec = spec;
  }

  get orNull(): Column<Value | null, true, Entered> {
    return new Column({ ...this.spec, nullable: true });
  }

  get deviceOnly(): Column<Value, Optional, Entered> {
    return new Column({ ...this.spec, deviceOnly: true });
  }

  /** People fill it in. Forms, uploads and the cloud take their lists of such columns from here. */
  get entered(): Column<Value, Optional, true> {
    return new Column({ ...this.spec, entered: true });
  }

  default(value: NonNullable<ColumnSpec['default']>): Column<Value, true, Entered> {
    return new Column({ ...this.spec, default: value });
  }
}

/** The primary key, or one part of it. */
export const key = new Column<string, false, false>({ kind: 'text', primaryKey: true });
export const text = new Column<string, false, false>({ kind: 'text' });
/** What only another build or cloud knows: it is stored as it came, so no reader may fail on it. */
type OtherWord = string & {};

/** One of these words. Lists of them elsewhere are made of this one, see `WordOf` and `wordsOf`. */
export const oneOf = <const Words extends readonly string[]>(...words: Words) =>
  new Column<Words[number] | OtherWord, false, false>({ kind: 'text', words });
/** A payment method, in its one spelling. */
export const method = new Column<string, false, false>({ kind: 'method' });
/** ISO-8601 in UTC. */
export const time = new Column<string, false, false>({ kind: 'time' });
export const json = new Column<string, false, false>({ kind: 'json' });
/** 0 or 1. */
export const flag = new Column<number, false, false>({ kind: 'flag' });
export const integer = new Column<number, false, false>({ kind: 'integer' });
export const cents = new Column<number, false, false>({ kind: 'cents' });
export const real = new Column<number, false, false>({ kind: 'real' });

/** What every row that travels carries. */
export const versioned = {
  version: integer.default(1),
  created_at: time.default(NOW),
  updated_at: time.default(NOW),
  deleted_at: time.orNull,
};

export interface Index {
  name: string;
  on: string;
  where?: string;
  unique: boolean;
  /** Of one with a condition: the cloud keeps it too. The others serve what only a device looks for. */
  isShared?: boolean;
}

export const index = (name: string, on: string, where?: string): Index => ({ name, on, where, unique: false });

export const sharedIndex = (name: string, on: string, where: string): Index => ({
  ...index(name, on, where),
  isShared: true,
});

export const unique = (name: string, on: string, where?: string): Index => ({ name, on, where, unique: true });

export interface Table<Columns = Record<string, Column>> {
  columns: Columns;
  primaryKey: string[];
  indexes: Index[];
}

export const enteredIn = ({ columns }: Table): string[] =>
  Object.keys(columns).filter((name) => columns[name]?.spec.entered);

export function table<Columns extends Record<string, Column>>(columns: Columns) {
  const primaryKey = Object.keys(columns).filter((name) => columns[name]?.spec.primaryKey);
  const withIndexes = (...indexes: Index[]): Table<Columns> => ({ columns, primaryKey, indexes });
  return { ...withIndexes(), with: withIndexes };
}
