export interface StandInSettings {
  /** Holds the app's package.json. */
  appFolder: string;
  /** Stands for the user's home: profile, logs, documents and printed pages go here. */
  dataFolder: string;
  chromium: string;
  isPackaged: boolean;
  isHeadless: boolean;
  /** A test plays the user and the machine, through `controls.ts`. */
  isControlled?: boolean;
  chromiumArgs?: string[];
}

export const settings: StandInSettings = JSON.parse(process.argv[2] ?? '{}');
