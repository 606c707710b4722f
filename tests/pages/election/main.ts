/*
 * Puts the election module on window, so code run in the page can reach it.
 */
import * as election from '#platform/tabs/single-instance.ts';

Object.assign(window, { election });
