/*
 * Checks BucketService against a test database and the shipped list of global buckets. Two users,
 * ann and ben, share one service and one database through the tests, so rows of earlier tests are
 * still there in later ones, and the test that expects id 1000 has to run first. The names
 * Standard, Common and Solid and the ids 10 and 12 come from the shipped list, so a change there
 * can break these tests.
 */
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { openTestDatabase } from '../../../../tests/support/testDatabase.ts';
import { BucketService } from './BucketService.ts';

const { database, cleanUp } = openTestDatabase();
after(cleanUp);
const db = database.getDb();
const addUser = (email: string) =>
  Number(
    db.prepare("INSERT INTO users (email, password_hash, name, render_token) VALUES (?, 'x', 'x', ?)").run(email, email)
      .lastInsertRowid,
  );
const [ann, ben] = [addUser('ann@torva.test'), addUser('ben@torva.test')];
const service = new BucketService(db);
const bucketName = (template: string, userId: number | null) =>
  service.getTemplateBucket(template, userId)?.bucket_name;

test('personal buckets are numbered from 1000 on, sorted, and never given an old id again', () => {
  const first = service.createBucket(ann, 'Evening');
  assert.deepEqual([first.id, first.sort_order, first.isGlobal], [1000, 1, false]);
  service.deleteBucket(first.id);
  const [morning, noon] = [service.createBucket(ann, 'Morning'), service.createBucket(ann, 'Noon', false)];
  assert.deepEqual([morning.id, noon.id, noon.is_visible], [1001, 1002, 0]);
  assert.throws(() => service.createBucket(ann, 'Noon'), { statusCode: 409 });
  assert.throws(() => service.updateBucket(morning.id, { name: 'Noon' }), { statusCode: 409 });

  const foreign = service.createBucket(ben, 'Noon');
  // Places count from 0 over the whole list: Noon gets 0, ben's bucket takes up 1 without being
  // ann's, and Morning gets 2.
  assert.equal(service.reorderBuckets(ann, [noon.id, foreign.id, morning.id]), true);
  const names = service.getBuckets(ann).filter(({ isGlobal }) => !isGlobal);
  assert.deepEqual(
    names.map(({ name, sort_order }) => [name, sort_order]),
    [
      ['Noon', 0],
      ['Morning', 2],
    ],
  );
  assert.equal(service.getBucketById(foreign.id)?.sort_order, 1);
  // An entry that is no id spoils the whole order: Morning stands at 0 in it, yet keeps its 2.
  assert.equal(service.reorderBuckets(ann, [morning.id, {}]), false);
  assert.equal(service.getBucketById(morning.id)?.sort_order, 2);
});

test('a template shows in the bucket its user chose last, and in the global one for everybody else', () => {
  const clock = 'Clock/clock.html';
  const own = service.createBucket(ann, 'Own');
  assert.equal(bucketName(clock, ann), 'Standard');
  service.assignTemplate(own.id, clock, ann, 3);
  assert.deepEqual(
    [bucketName(clock, ann), bucketName(clock, ben), bucketName(clock, null)],
    ['Own', 'Standard', 'Standard'],
  );

  assert.equal(service.assignTemplate(10, clock, ann), true);
  assert.deepEqual([bucketName(clock, ann), bucketName(clock, ben)], ['Common', 'Standard']);
  const common = (userId: number) => service.getBuckets(userId).find(({ id }) => id === 10)!.templates.length;
  // Ann's assignment adds the clock to bucket 10 for her only, so her list is longer by one.
  assert.equal(common(ann), common(ben) + 1);

  service.assignTemplate(own.id, clock, ann);
  assert.equal(bucketName(clock, ann), 'Own');
  // The second assignment replaced the first, sort order 3 included, as an omitted one is 0.
  assert.deepEqual(service.getBucketTemplates(own.id), [{ template_filename: clock, sort_order: 0 }]);
  assert.equal(service.removeTemplate(own.id, clock, ann), true);
  // Her place in bucket 10 was still there, so it counts again once the newer one is gone.
  assert.equal(bucketName(clock, ann), 'Common');
  assert.equal(bucketName('Nowhere/none.html', ann), undefined);
});

test('an older personal bucket with a global id is its owner’s alone', () => {
  db.prepare("INSERT INTO template_buckets (id, name, user_id) VALUES (12, 'Old', ?)").run(ann);
  assert.deepEqual(
    [ann, ben, null].map((userId) => service.getBucketById(12, userId)?.name),
    ['Old', 'Solid', 'Solid'],
  );
  service.assignTemplate(12, 'A/a.html', ann);
  service.assignTemplate(12, 'A/a.html', ben);
  assert.deepEqual([bucketName('A/a.html', ann), bucketName('A/a.html', ben)], ['Old', 'Solid']);
  // Both assignments carry bucket id 12, but ben's went to the global bucket and isn't listed in
  // ann's.
  assert.equal(service.getBucketTemplates(12).length, 1);
});
