/*
 * Puts the same names through the function and, in an in-memory SQLite, through its SQL twin, so
 * that the two can't drift apart unnoticed.
 */
import { DatabaseSync } from 'node:sqlite';
import { expect, test } from 'vitest';
import { personName, personNameSql } from './person-name.ts';

test.each([
  ['Ama', 'Mensah', 'ama.m', 'Ama Mensah'],
  ['Ama', null, 'ama.m', 'Ama'],
  [' ', ' Mensah ', 'ama.m', 'Mensah'],
  ['', null, 'ama.m', 'ama.m'],
  [null, '', '', null],
])('%o %o, known as %o, is called %o on the page and in SQL', (first_name, last_name, username, name) => {
  expect(personName({ first_name, last_name, username })).toBe(name);
  // The placeholders are bound in this order: first name, last name, username.
  const sql = `SELECT ${personNameSql('u')} AS name FROM (SELECT ? AS first_name, ? AS last_name, ? AS username) u`;
  expect(new DatabaseSync(':memory:').prepare(sql).get(first_name, last_name, username)).toEqual({ name });
});
