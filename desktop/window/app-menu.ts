/*
 * Builds the application menu and installs it for the whole app. Its entries work in three ways:
 * standard roles are carried out by Electron, page actions are sent to the main window's page as a
 * message, and the Help entries run code in this process. The layout differs between macOS and the
 * other systems.
 */
import { Menu, type MenuItemConstructorOptions as MenuItem, shell } from 'electron';
import { IPC_CHANNELS } from '#platform/bridge/channels.ts';
import type { MenuAction } from '#platform/bridge/payloads.ts';
import { getLogPath } from '../diagnostics/file-log.ts';
import { IS_DEVELOPMENT } from '../environment.ts';
import { checkForUpdatesAndTell } from '../updater.ts';
import { sendToPage } from './current.ts';

/** Fixed when the host is built. */
const SUPPORT_URL = import.meta.env.VITE_SUPPORT_URL || 'https://support.tavo.example';

const SEPARATOR: MenuItem = { type: 'separator' };

/** The system's own commands, with its labels and keys; "-" is a separator. */
const standard = (...roles: (MenuItem['role'] | '-')[]): MenuItem[] =>
  roles.map((role) => (role === '-' ? SEPARATOR : { role }));

/**
 * Sends just the action's name; the page does the work. A new entry therefore needs a `MenuAction`
 * that the page handles too.
 */
const pageAction = (label: string, action: MenuAction): MenuItem => ({
  label,
  click: () => sendToPage(IPC_CHANNELS.APP_MENU_ACTION, { action }),
});

function revealLogFile(): void {
  const path = getLogPath();
  // Without a log path the click does nothing.
  if (path) shell.showItemInFolder(path);
}

export function installAppMenu(): void {
  const isMac = process.platform === 'darwin';
  // macOS takes the first menu as the app's own, so this one must stay at the head of the
  // template. "Quit" lives here, which is why the File menu ends in "close" on macOS and in "quit"
  // elsewhere.
  const macMenu: MenuItem = {
    label: 'Tavo',
    submenu: standard('about', '-', 'services', '-', 'hide', 'hideOthers', 'unhide', '-', 'quit'),
  };
  // Roles bring their own shortcuts, while page actions have none unless an `accelerator` is added
  // beside them, as for the sync. "Check for Updates…" is greyed out in development, where the
  // updater would refuse anyway.
  const template: MenuItem[] = [
    ...(isMac ? [macMenu] : []),
    {
      label: 'File',
      submenu: [
        { ...pageAction('Force Sync Now', 'force-sync'), accelerator: 'CmdOrCtrl+Shift+S' },
        ...standard('-', isMac ? 'close' : 'quit'),
      ],
    },
    { label: 'Edit', submenu: standard('undo', 'redo', '-', 'cut', 'copy', 'paste', 'selectAll') },
    {
      label: 'View',
      submenu: [
        ...standard('reload', 'forceReload', 'toggleDevTools', '-'),
        ...standard('resetZoom', 'zoomIn', 'zoomOut', '-', 'togglefullscreen'),
      ],
    },
    {
      label: 'Printer',
      submenu: [
        pageAction('Print Test Receipt', 'print-test'),
        pageAction('Reconnect Printer', 'printer-reconnect'),
        SEPARATOR,
        pageAction('Open Printer Setup', 'open-printer-setup'),
      ],
    },
    {
      label: 'Window',
      submenu: isMac
        ? standard('minimize', 'zoom', '-', 'front', '-', 'window')
        : standard('minimize', 'zoom', 'close'),
    },
    {
      label: 'Help',
      submenu: [
        { label: 'Check for Updates…', enabled: !IS_DEVELOPMENT, click: () => void checkForUpdatesAndTell() },
        { label: 'View Log File', click: revealLogFile },
        SEPARATOR,
        { label: 'Visit Support Site', click: () => void shell.openExternal(SUPPORT_URL) },
      ],
    },
  ];
  // Replaces the menu set before, so calling this again for a new window adds no second copy.
  Menu.setApplicationMenu(Menu.buildFromTemplate(template));
}
