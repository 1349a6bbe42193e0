import { useEffect, useRef } from 'react';
import { planFrom } from '../studio-planner/plan.ts';
import { openPlanLine, type PlanLine, plannerAddress } from '../studio-planner/planTalk.ts';

interface Props {
  /** The name of the booking's form. */
  form: string;
  /** What the planner shows of the booking. */
  booking: string;
  plan: unknown;
  take: (plan: unknown) => void;
}

/** Opens the planner, which has a thread of its own, and takes its plan. */
export function StudioPlan(props: Props) {
  const { form } = props;
  const now = useRef(props);
  now.current = props;
  const line = useRef<PlanLine | null>(null);
  useEffect(() => {
    line.current = openPlanLine(form, (said) => {
      const { plan, booking, take } = now.current;
      if (said.say === 'ask') line.current?.tell({ say: 'plan', plan, booking });
      if (said.say !== 'done') return;
      take(said.plan);
      line.current?.tell({ say: 'taken', plan: said.plan });
    });
    return line.current.close;
  }, [form]);
  // A colleague may have changed it.
  useEffect(() => line.current?.tell({ say: 'taken', plan: props.plan }), [props.plan]);
  const { length } = planFrom(props.plan).things;
  return (
    <button type="button" className="button" onClick={() => window.open(plannerAddress(form), '_blank', 'noopener')}>
      {length ? `Open the plan: ${length === 1 ? '1 thing' : `${length} things`}` : 'Plan the studio…'}
    </button>
  );
}
