/*
 * Checks that `each` gives every due item its own nested write, so the error for `broken` takes
 * back the row it had just saved, while `first` and `last` stay.
 */
import { expect, test } from 'vitest';
import { useTestCloud } from '#tests/cloud.ts';
import { save } from './rows.ts';

const running = useTestCloud();

test('what is due of one record is left out where it can’t be saved, and the others are done', () => {
  const { cloud } = running;
  cloud.write(() =>
    cloud.each(['first', 'broken', 'last'], (id) => {
      save(cloud, 'cloud_state', { id, value: 'done' });
      if (id === 'broken') throw new Error('It can’t be saved.');
    }),
  );
  const values = ['first', 'broken', 'last'].map((id) => cloud.db.get('cloud_state', id)?.value);
  expect(values).toEqual(['done', undefined, 'done']);
});
