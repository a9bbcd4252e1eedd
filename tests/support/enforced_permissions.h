#pragma once

#include <linux/capability.h>
#include <linux/securebits.h>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <unistd.h>

// Enforces file permissions on this thread for its lifetime, even when root runs the tests. Programs that it
// starts get none of root's rights.
class enforced_permissions {
public:
    enforced_permissions() {
        prctl(PR_SET_SECUREBITS, bits_before_ | SECBIT_NOROOT);
        syscall(SYS_capget, &header_, before_);
        __user_cap_data_struct plain[2] = {before_[0], before_[1]};
        plain[0].effective &=
            ~(1u << CAP_DAC_OVERRIDE | 1u << CAP_DAC_READ_SEARCH | 1u << CAP_CHOWN | 1u << CAP_FOWNER);
        syscall(SYS_capset, &header_, plain);
    }
    enforced_permissions(const enforced_permissions&) = delete;
    enforced_permissions& operator=(const enforced_permissions&) = delete;
    ~enforced_permissions() {
        syscall(SYS_capset, &header_, before_);
        prctl(PR_SET_SECUREBITS, bits_before_);
    }

private:
    __user_cap_header_struct header_{_LINUX_CAPABILITY_VERSION_3, 0};
    __user_cap_data_struct before_[2]{};
    const int bits_before_ = prctl(PR_GET_SECUREBITS);
};
