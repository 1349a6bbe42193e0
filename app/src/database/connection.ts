/*
 * Gives the database code one name for better-sqlite3's connection type.
 */
import type Database from 'better-sqlite3';

export type Connection = Database.Database;
