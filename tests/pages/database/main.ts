/*
 * Gathers the exports of the database modules into one object on window, so code run in the page
 * can call them; for a name exported twice, the later spread wins.
 */
import * as appState from '#db/app-state.ts';
import * as bulkWriting from '#db/bulk-writing.ts';
import * as connection from '#db/connection.ts';
import * as room from '#db/room-for-sales.ts';
import * as rows from '#db/rows.ts';
import * as transaction from '#db/transaction.ts';

const database = { ...appState, ...bulkWriting, ...connection, ...room, ...rows, ...transaction };

declare global {
  interface Window {
    database: typeof database;
  }
}

window.database = database;
