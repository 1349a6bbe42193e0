/**
 * Builds a service from the container it is registered in, so it can resolve the services it
 * depends on. Nothing is built at registration, so the order of registering does not matter, but
 * two factories that resolve each other while building would never finish.
 */
export type Factory<Services, Service> = (container: Container<Services>) => Service;

/** Named services, each built when it is first asked for. */
export class Container<Services> {
  private readonly registrations = new Map<PropertyKey, { build: () => unknown; singleton: boolean }>();
  private readonly instances = new Map<PropertyKey, unknown>();

  register<Name extends keyof Services>(
    name: Name,
    factory: Factory<Services, Services[Name]>,
    singleton = true,
  ): void {
    this.registrations.set(name, { build: () => factory(this), singleton });
  }

  resolve<Name extends keyof Services>(name: Name): Services[Name] {
    // Asks has rather than testing the value, so a singleton that is undefined is not built again.
    if (this.instances.has(name)) return this.instances.get(name) as Services[Name];
    const registration = this.registrations.get(name);
    if (!registration) throw new Error(`Service "${String(name)}" not registered`);
    const service = registration.build() as Services[Name];
    // Without this a non-singleton is built anew at each resolve.
    if (registration.singleton) this.instances.set(name, service);
    return service;
  }

  has(name: keyof Services): boolean {
    return this.registrations.has(name);
  }

  /** Forgets what was built; the registrations stay. */
  clear(): void {
    this.instances.clear();
  }
}
